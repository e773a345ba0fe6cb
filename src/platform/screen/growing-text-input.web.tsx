import { useLayoutEffect, useRef } from 'react';
import { StyleSheet, Text, TextInput, type TextInputKeyPressEvent, type TextStyle, View } from 'react-native';
import type { GrowingTextInputProps } from './growing-text-input.types';

/** Enter sends, but where people write by finger: there it begins a new line, as on phones. A machine may have no mouse. */
const finger = window.matchMedia('(pointer: coarse)');

/**
 * A browser's field neither grows by itself, nor shortens a placeholder that is too long, nor colours a part of its text. So it lies over
 * a text that does all this: the same words, or the placeholder. The words are seen there only when some of them have a colour; the
 * field is see-through then, and both scroll together.
 */
export function GrowingTextInput(props: GrowingTextInputProps) {
  const { onEnter, onKey, value, pieces, placeholder, placeholderTextColor, style, ...field } = props;
  const words = useRef<Text>(null);
  const isColoured = pieces?.some(({ color }) => color);
  const onKeyPress = (event: TextInputKeyPressEvent) => {
    const { key, shiftKey, isComposing, keyCode } = event.nativeEvent as unknown as KeyboardEvent;
    // While somebody picks a character in an input method, Enter takes the one that is offered.
    if (!isComposing && keyCode !== 229 && onKey?.(key)) return event.preventDefault();
    if (!onEnter || key !== 'Enter' || shiftKey || isComposing || keyCode === 229 || finger.matches) return;
    event.preventDefault();
    onEnter();
  };
  const follow = () => {
    const shown = words.current as unknown as HTMLElement | null;
    if (shown) shown.scrollTop = shown.nextElementSibling?.scrollTop ?? 0;
  };
  useLayoutEffect(() => {
    if (isColoured) follow();
  });
  // A browser puts the cursor before the words that a field begins with. Whoever comes back to half a text goes on at its end.
  useLayoutEffect(() => {
    const field = (words.current as unknown as HTMLElement | null)?.nextElementSibling as HTMLTextAreaElement | null | undefined;
    if (!field) return;
    const { value } = field;
    field.value = '';
    field.value = value;
  }, []);
  return (
    <View>
      {value ? (
        // The last character keeps a line open that has nothing in it yet.
        <Text ref={words} aria-hidden style={[style, isColoured ? styles.seen : styles.words]}>
          {isColoured
            ? pieces?.map(({ text, color }, at) => (
                <Text key={at} style={color ? { color } : undefined}>
                  {text}
                </Text>
              ))
            : value}
          {'\u200b'}
        </Text>
      ) : (
        <Text aria-hidden numberOfLines={1} style={[style, { color: placeholderTextColor }]}>
          {placeholder || ' '}
        </Text>
      )}
      <TextInput
        {...field}
        {...(isColoured && { onScroll: follow })}
        multiline
        value={value}
        placeholder={placeholder}
        placeholderTextColor="transparent"
        onKeyPress={onKeyPress}
        style={[style, styles.field, isColoured && ({ color: 'transparent', caretColor: StyleSheet.flatten(style)?.color } as TextStyle)]}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  words: { visibility: 'hidden', overflow: 'hidden' } as TextStyle,
  // With the same scroll bar as the field, so that the lines break in the same places.
  seen: { overflow: 'auto', pointerEvents: 'none' } as unknown as TextStyle,
  field: { position: 'absolute', top: 0, left: 0, width: '100%', height: '100%' },
});
