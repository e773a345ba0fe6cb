import { StyleSheet, View } from 'react-native';
import { signStart } from '@/platform/basics/sign-start';
import { QueltText, type QueltTextProps } from '@/ui/design/typography/QueltText';

/** From here on a name may not fit. */
const SHORT = 20;
const END = 9;

const RIGHT_TO_LEFT = /^[^\p{L}]*[\u0591-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/u;
/** Gives each half the direction of the whole name, whatever it begins with. */
const TURN = '\u200f';

/** Where a name is cut between two words, browsers would leave the blank out. */
const withBlanks = (half: string) => half.replace(/^ | $/g, '\u00a0');

/** A file's name on one line. Where it is too long, its middle is missing: the end says what it is. */
export function FileName({ name, ...text }: Omit<QueltTextProps, 'children' | 'numberOfLines'> & { name: string }) {
  const cut = name.length > SHORT ? signStart(name, name.length - END) : name.length;
  const isTurned = RIGHT_TO_LEFT.test(name);
  const mark = isTurned ? TURN : '';
  // Two halves would be read as two words.
  const whole = cut < name.length && ({ role: 'img', 'aria-label': name } as const);
  return (
    <View {...whole} style={[styles.line, isTurned && styles.turned]}>
      <QueltText {...text} numberOfLines={1} style={[text.style, styles.beginning]}>
        {mark + withBlanks(name.slice(0, cut))}
      </QueltText>
      {cut < name.length && (
        <QueltText {...text} numberOfLines={1} style={[text.style, styles.end]}>
          {mark + withBlanks(name.slice(cut))}
        </QueltText>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  line: { flexDirection: 'row', maxWidth: '100%' },
  turned: { flexDirection: 'row-reverse', alignSelf: 'flex-start' },
  beginning: { flexShrink: 1 },
  end: { flexShrink: 0 },
});
