/*
 * Draws a message as one text with nested elements for mentions and, if wanted, for addresses. The
 * text is first prepared by `drawable`, then `toPieces` splits it into a flat list of plain and
 * marked pieces, which is kept until the text, the line limit or `opensLinks` changes. Rendering
 * maps that list in order, so the pieces joined together are the shown text.
 */
import { memo, useMemo } from 'react';
import { type ColorValue, type StyleProp, Text, type TextStyle } from 'react-native';
import { ADDRESS, linkOf, withoutEnd } from '@/chat/addresses';
import { drawnMention, parseText } from '@/chat/mentions';
import { linkTo } from '@/platform/system/link-to';
import { QueltText, useTheme } from '@/ui/design';
import { drawable } from '@/ui/design/typography/drawable';
import type { QueltTextProps } from '@/ui/design/typography/QueltText';

/**
 * Keeps just the props of QueltText whose type accepts `true`; the others are mapped to `never`
 * and drop out.
 */
type Flags = { [name in keyof QueltTextProps as true extends QueltTextProps[name] ? name : never]?: boolean };
type Props = Flags & {
  text?: string | null;
  textColor?: ColorValue;
  mentionColor?: ColorValue;
  numberOfLines?: number;
  textStyle?: StyleProp<TextStyle>;
  /** Addresses can be pressed. */
  opensLinks?: boolean;
};

/** Each mark is an element of its own. Beyond this many the rest is plain text, so that a hostile message can't block the page. */
const MOST_MARKS = 200;

/** A text whose mentions stand out, and its addresses where they lead somewhere. */
export const RTEParser = memo(function RTEParser({
  text,
  textColor,
  mentionColor,
  numberOfLines,
  textStyle,
  opensLinks = false,
  ...flags
}: Props) {
  const { colors } = useTheme();
  const pieces = useMemo(() => {
    const shown = drawable(text, numberOfLines);
    // A text without any visible character becomes null, as does anything from `drawable` that
    // isn't a string.
    return typeof shown === 'string' && /\S/.test(shown) ? toPieces(shown, opensLinks) : null;
  }, [text, numberOfLines, opensLinks]);
  // This return must stay below the hooks, since React needs the same hooks to run on each render.
  if (!pieces) return null;
  const isPlain = !Object.values(flags).some(Boolean);
  return (
    <QueltText BodyRegular={isPlain} {...flags} numberOfLines={numberOfLines} color={textColor ?? colors.figure_gray} style={textStyle}>
      {pieces.map(({ key, text, mark }) => {
        // Plain words are returned as a bare string: they take the outer text's look and cost no
        // element.
        if (!mark) return text;
        const color = mentionColor ?? colors.primary_accent_blue;
        if (mark === 'mention')
          return (
            <Text key={key} style={{ color }}>
              {text}
            </Text>
          );
        return (
          <Text key={key} {...linkTo(linkOf(text))} style={{ color, textDecorationLine: 'underline' }}>
            {text}
          </Text>
        );
      })}
    </QueltText>
  );
});

type Mark = 'mention' | 'link';
type Piece = { key: number; text: string; mark?: Mark };

function toPieces(text: string, opensLinks: boolean): Piece[] {
  const pieces: Piece[] = [];
  const add = (words: string, wanted?: Mark) => {
    // The limit counts pieces, plain ones included: 400 pieces hold 200 marks when words follow
    // each mark.
    const mark = pieces.length < 2 * MOST_MARKS ? wanted : undefined;
    const last = pieces.at(-1);
    // Plain words join a plain piece before them, so two never stand side by side. Past the limit
    // everything therefore ends up in a single last piece, however long the text is.
    if (!mark && last && !last.mark) last.text += words;
    else if (words) pieces.push({ key: pieces.length, text: words, mark });
  };
  const addWords = (words: string) => {
    let at = 0;
    // `matchAll` works on a copy of the pattern, so the shared global ADDRESS keeps its
    // `lastIndex`.
    for (const { 0: found, index } of words.matchAll(ADDRESS)) {
      const address = withoutEnd(found);
      add(words.slice(at, index));
      add(address, 'link');
      at = index + address.length;
    }
    add(words.slice(at));
  };
  for (const segment of parseText(text))
    if (segment.type === 'mention') add(drawnMention(segment.name, text), 'mention');
    else if (opensLinks) addWords(segment.content);
    else add(segment.content);
  return pieces;
}
