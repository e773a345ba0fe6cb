/*
 * Shows a message's text with its marks turned into styles, folded when it is long. The content is
 * first cut or folded, then parsed into runs, and each run is drawn by Piece inside one text
 * element, beside its marker if it is a list entry. Pressing "Read more" stores the content as
 * unfolded, which makes the text be worked out again in full.
 */
import { memo, useMemo, useState } from 'react';
import { type ColorValue, StyleSheet, Text, type TextStyle, View } from 'react-native';
import { fewMarks } from '@/platform/basics/few-marks';
import { linkTo } from '@/platform/system/link-to';
import { useTheme } from '@/ui/design';
import { LINE_BY_LINE } from '@/ui/design/typography/line-ends';
import { MivraText } from '@/ui/design/typography/MivraText';
import { cutText, parseMarkdown, type Run, shownLength } from './markdown';

type Props = {
  content: string;
  mentionColor?: ColorValue;
  textColor?: ColorValue;
  /** A text with more lines is folded. One that is always cut ends with them, also where a long line breaks. */
  numberOfLines?: number;
  /** A longer text is always cut here. */
  maxCharacterCount?: number;
  /** Whether a folded text offers the rest. */
  readMore?: boolean;
  /**
   * Takes away "Read more" but doesn't unfold the text.
   */
  disableInteractions?: boolean;
};

/** Longer texts are folded. */
const LONG = 400;

/**
 * Lines go first: five lines with a limit of three give the first three, and these aren't measured
 * against LONG any more. Without a limit, or with few enough lines, the length decides, and a text
 * of exactly 400 stays whole.
 */
function fold(content: string, numberOfLines: number | undefined) {
  if (numberOfLines && content.split('\n').length > numberOfLines) return content.split('\n').slice(0, numberOfLines).join('\n');
  return shownLength(content) > LONG ? cutText(content, LONG) : content;
}

/** A message's text with the few forms that people write: strong, emphasized and struck words, code, one list, links and mentions. */
export const MessageMarkdown = memo(function MessageMarkdown(props: Props) {
  const { content, textColor, numberOfLines, maxCharacterCount, readMore = true, disableInteractions = false } = props;
  const { colors, colorScheme } = useTheme();
  // Holds the unfolded content itself instead of a flag, so a text that changes is folded again.
  const [unfolded, setUnfolded] = useState<string>();
  const shown = useMemo(() => {
    // A character limit comes before everything else: neither the fold nor an unfolding is looked
    // at.
    if (maxCharacterCount) return cutText(content, maxCharacterCount);
    return unfolded === content ? content : fold(content, numberOfLines);
  }, [content, numberOfLines, maxCharacterCount, unfolded]);
  const isCut = shown.length < content.length;
  // Parsed after the cut, so runs are made just for what is shown.
  const { runs, marker, isCode } = useMemo(() => parseMarkdown(fewMarks(shown)), [shown]);
  const color = textColor ?? colors.figure_gray;
  const mentionColor = props.mentionColor ?? (colorScheme === 'dark' ? colors.blue_300 : colors.primary_blue);
  // The line limit reaches the element only together with a character limit. Otherwise `fold` has
  // already counted line breaks, and a long line may wrap freely.
  const text = (
    <Text numberOfLines={maxCharacterCount && numberOfLines} style={[styles.text, { color }, isCode && styles.code]}>
      {runs.map((run, at) => (
        <Piece key={at} run={run} mentionColor={mentionColor} />
      ))}
      {isCut && !readMore && '…'}
    </Text>
  );
  return (
    <View>
      {marker ? (
        <View style={styles.entry}>
          <Text aria-hidden={marker === '•'} style={[styles.text, { color }]}>
            {marker}
          </Text>
          <View style={styles.rest}>{text}</View>
        </View>
      ) : (
        text
      )}
      {isCut && readMore && !disableInteractions && (
        <MivraText Body role="button" color={colors.figure_gray} onPress={() => setUnfolded(content)} style={styles.more}>
          Read more
        </MivraText>
      )}
    </View>
  );
});

function Piece({ run, mentionColor }: { run: Run; mentionColor: ColorValue }) {
  const { text, link } = run;
  const looks = lookOf(run);
  // A plain run stays a bare string and takes the style of the text around it.
  if (!looks.length && !run.isMention && !link) return text;
  return (
    <Text {...(link && linkTo(link))} style={[looks, (run.isMention || link) && { color: mentionColor }, link && styles.link]}>
      {text}
    </Text>
  );
}

/**
 * Later styles win: a run both strong and emphasized gets the italic font, and code gets monospace
 * whatever else it is. Piece puts the link's style after these, so a struck link is underlined,
 * not struck.
 */
const lookOf = ({ isStrong, isEmphasized, isStruck, isCode }: Run): TextStyle[] => [
  ...(isStrong ? [styles.strong] : []),
  ...(isEmphasized ? [styles.emphasized] : []),
  ...(isStruck ? [styles.struck] : []),
  ...(isCode ? [styles.code] : []),
];

const styles = StyleSheet.create({
  text: { fontFamily: 'Quelt-Regular', fontSize: 16, lineHeight: 24, ...LINE_BY_LINE },
  strong: { fontFamily: 'Quelt-Bold' },
  emphasized: { fontFamily: 'Quelt-Italic', fontStyle: 'normal' },
  link: { textDecorationLine: 'underline' },
  struck: { textDecorationLine: 'line-through' },
  code: { fontFamily: 'monospace', fontSize: 15 },
  entry: { flexDirection: 'row', gap: 6 },
  rest: { flexShrink: 1 },
  more: { fontSize: 15, fontWeight: 'bold', marginTop: 4 },
});
