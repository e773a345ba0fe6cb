import { type Ref, useImperativeHandle, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { TextInput, TextInputSelectionChangeEvent } from 'react-native';
import { useEntry } from '@/platform/focus/focus-scope';
import { GrowingTextInput } from '@/platform/screen/growing-text-input';
import type { GrowingTextInputProps } from '@/platform/screen/growing-text-input.types';
import { keyboard } from '@/platform/screen/keyboard';
import { useTheme } from '@/ui/design';
import { deleteBefore, insertAt, keywordAt, mention, piecesOf, readable, typed, type Written } from './mention-text';

/** What others do with a field whose text may mention people. */
export type MentionTextInputHandle = {
  focus(): void;
  blur(): void;
  isFocused(): boolean;
  /** Raises the keyboard, also while the field has the focus already. */
  keyboardOpen(): void;
  /** Writes at the cursor. */
  insertText(text: string): void;
  /** Takes away what stands before the cursor. */
  deleteCharacter(): void;
  /** Turns the "@" before the cursor, with the letters after it, into a mention. */
  insertMention(user: { id: string; name: string }): void;
  /** in what can be read of the text */
  getCursorPosition(): number;
};

type Props = Omit<GrowingTextInputProps, 'ref' | 'pieces' | 'selection' | 'onSelectionChange' | 'onBlur' | 'onEndEditing'> & {
  inputRef?: Ref<MentionTextInputHandle>;
  /** the text with its mentions as they are written: "@[anna](user-1)" */
  value: string;
  /** Takes the new text in the same form, whoever has changed it. */
  onChangeText: (value: string) => void;
  /** The person has changed what can be read. */
  onType?: (text: string) => void;
  /** The letters between an "@" and the cursor have changed; '' for none. */
  setMentionKeyword?: (keyword: string) => void;
  /** The person has left the field, with this text in it. */
  onEndEditing?: (value: string) => void;
  /** Whoever comes to this part of the screen by keyboard begins here. */
  isEntry: boolean;
};

const REOPEN_MS = 50;

/** A text field that shows mentions by their names and links in a colour of their own. */
export function MentionTextInput(props: Props) {
  const { inputRef, value, onChangeText, onType, setMentionKeyword, onEndEditing, isEntry, ...look } = props;
  const { colors } = useTheme();
  const field = useRef<TextInput>(null);
  useEntry(field, isEntry);
  /** the newest text, which may not be drawn yet, and the cursor in what can be read of it */
  const written = useRef<Written>({ value: '', cursor: 0 });
  const [selection, setSelection] = useState<{ start: number; end: number }>();
  const pieces = useMemo(
    () => piecesOf(value).map(({ text, mark }) => ({ text, color: mark && colors.primary_accent_blue })),
    [value, colors],
  );
  const shown = useMemo(() => pieces.reduce((all, piece) => all + piece.text, ''), [pieces]);

  const tellKeyword = () => setMentionKeyword?.(keywordAt(written.current.value, written.current.cursor));
  useLayoutEffect(() => {
    if (value === written.current.value) return;
    // The text was set from outside, by an edit, a share or a send: the cursor goes to its end.
    written.current = { value, cursor: shown.length };
    tellKeyword();
  }, [value, shown]);

  const write = (next: Written) => {
    written.current = next;
    onChangeText(next.value);
    tellKeyword();
  };
  /** Writes what the field doesn't show yet. */
  const writeFor = (next: Written) => {
    write(next);
    // A selection is lost if the field doesn't show the new text yet. If something was typed meanwhile, the cursor is already behind that.
    setTimeout(() => written.current.value === next.value && setSelection({ start: next.cursor, end: next.cursor }));
  };

  useImperativeHandle(inputRef, () => ({
    focus: () => field.current?.focus(),
    blur: () => field.current?.blur(),
    isFocused: () => field.current?.isFocused() ?? false,
    keyboardOpen() {
      if (!field.current?.isFocused()) return field.current?.focus();
      // With real keys there is no keyboard to raise, and what is typed between blur and focus would be lost.
      if (!keyboard.isOnScreen) return;
      field.current.blur();
      setTimeout(() => field.current?.focus(), REOPEN_MS);
    },
    insertText: (added) => writeFor(insertAt(written.current.value, written.current.cursor, added)),
    deleteCharacter: () => writeFor(deleteBefore(written.current.value, written.current.cursor)),
    insertMention: (user) => writeFor(mention(written.current.value, written.current.cursor, user)),
    getCursorPosition: () => written.current.cursor,
  }));

  return (
    <GrowingTextInput
      {...look}
      ref={field}
      value={shown}
      pieces={pieces}
      onChangeText={(next) => {
        const change = typed(written.current.value, next, written.current.cursor);
        // Deleting one letter of a mention deletes all of it, and the field still shows the other letters.
        if (readable(change.value) === next) write(change);
        else writeFor(change);
        onType?.(next);
      }}
      onBlur={() => {
        setMentionKeyword?.('');
        onEndEditing?.(written.current.value);
      }}
      selection={selection}
      onSelectionChange={({ nativeEvent }: TextInputSelectionChangeEvent) => {
        written.current = { ...written.current, cursor: nativeEvent.selection.start };
        tellKeyword();
        if (selection) setSelection(undefined);
      }}
    />
  );
}
