import { memo, useMemo } from 'react';
import { type ColorValue, type StyleProp, Text, type TextStyle } from 'react-native';
import { QueltText, useTheme } from '@/ui/design';
import { drawable } from '@/ui/design/typography/drawable';
import type { QueltTextProps } from '@/ui/design/typography/QueltText';
import { parseText } from './mentions';

type Flags = { [name in keyof QueltTextProps as true extends QueltTextProps[name] ? name : never]?: boolean };
type Props = Flags & {
  text?: string | null;
  textColor?: ColorValue;
  mentionColor?: ColorValue;
  numberOfLines?: number;
  textStyle?: StyleProp<TextStyle>;
};

/** Nobody mentions more people in one message; what comes after is shown in the text's own colour, so that it costs nothing. */
const MOST_MENTIONS = 200;

/** A text whose mentions stand out. */
export const RTEParser = memo(function RTEParser({ text, textColor, mentionColor, numberOfLines, textStyle, ...flags }: Props) {
  const { colors } = useTheme();
  const pieces = useMemo(() => {
    const shown = drawable(text, numberOfLines);
    return typeof shown === 'string' && /\S/.test(shown) ? toPieces(shown) : null;
  }, [text, numberOfLines]);
  if (!pieces) return null;
  const isPlain = !Object.values(flags).some(Boolean);
  return (
    <QueltText BodyRegular={isPlain} {...flags} numberOfLines={numberOfLines} color={textColor ?? colors.figure_gray} style={textStyle}>
      {pieces.map(({ key, text, isMention }) =>
        isMention ? (
          <Text key={key} style={{ color: mentionColor ?? colors.primary_accent_blue }}>
            {text}
          </Text>
        ) : (
          text
        ),
      )}
    </QueltText>
  );
});

type Piece = { key: number; text: string; isMention: boolean };

function toPieces(text: string): Piece[] {
  const pieces: Piece[] = [];
  for (const segment of parseText(text)) {
    const isMention = segment.type === 'mention' && pieces.length < 2 * MOST_MENTIONS;
    const words = segment.type === 'mention' ? `@${segment.name}` : segment.content;
    const last = pieces.at(-1);
    if (!isMention && last && !last.isMention) last.text += words;
    else pieces.push({ key: pieces.length, text: words, isMention });
  }
  return pieces;
}
