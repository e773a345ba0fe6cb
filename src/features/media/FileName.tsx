import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { signStart } from '@/platform/basics/sign-start';
import { QueltText, type QueltTextProps } from '@/ui/design/typography/QueltText';

/** From here on a name may not fit. */
const SHORT = 20;
const END = 9;

const RIGHT_TO_LEFT = /^[^\p{L}]*[\u0591-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/u;
/** Gives each part the direction of the whole name, whatever it begins with. */
const TURN = '\u200f';
/** The last words, after one that runs from right to left. Cut elsewhere, a name would be read in another order. */
const LAST_WORDS = /^(.*[\u0591-\u08ff\ufb1d-\ufdff\ufe70-\ufefc][^\p{L}\p{N}]*\s)(\S.{3,24})$/su;

/** Where a name is cut between two words, browsers would leave the blank out. */
const withBlanks = (half: string) => half.replace(/^ | $/g, '\u00a0');

type Props = Omit<QueltTextProps, 'children' | 'numberOfLines'> & { name: string };

/** A file's name on one line. Where it is too long, its middle is missing: the end says what it is. */
export function FileName({ name, ...text }: Props) {
  if (name.length <= SHORT) return <Parts {...text} name={name} />;
  if (RIGHT_TO_LEFT.test(name)) return <TurnedName {...text} name={name} />;
  return <Parts {...text} name={name} cut={signStart(name, name.length - END)} />;
}

/** Two halves look like the whole only where the letters run as in English. A name that doesn't is in one piece while it fits. */
function TurnedName({ name, ...text }: Props) {
  const [room, setRoom] = useState(0);
  const [wanted, setWanted] = useState(0);
  const [, beginning] = LAST_WORDS.exec(name) ?? [];
  return (
    <View onLayout={({ nativeEvent }) => setRoom(nativeEvent.layout.width)} style={styles.room}>
      <View aria-hidden style={styles.measure}>
        <QueltText {...text} onLayout={({ nativeEvent }) => setWanted(nativeEvent.layout.width)}>
          {TURN + name}
        </QueltText>
      </View>
      <Parts {...text} name={name} cut={wanted > room + 1 ? beginning?.length : undefined} />
    </View>
  );
}

function Parts({ name, cut = name.length, ...text }: Props & { cut?: number }) {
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
  room: { width: '100%', overflow: 'hidden' },
  measure: { position: 'absolute', flexDirection: 'row', width: 9999, height: 0, opacity: 0 },
  line: { flexDirection: 'row', maxWidth: '100%' },
  turned: { flexDirection: 'row-reverse', alignSelf: 'flex-start' },
  beginning: { flexShrink: 1 },
  end: { flexShrink: 0 },
});
