import { StyleSheet, View } from 'react-native';
import { QueltText, type QueltTextProps } from '@/ui/design/typography/QueltText';

/** From here on a name may not fit. */
const SHORT = 20;
const END = 9;

/** A file's name on one line. Where it is too long, its middle is missing: the end says what it is. */
export function FileName({ name, ...text }: Omit<QueltTextProps, 'children' | 'numberOfLines'> & { name: string }) {
  const cut = name.length > SHORT ? name.length - END : name.length;
  return (
    <View style={styles.line}>
      <QueltText {...text} numberOfLines={1} style={[text.style, styles.beginning]}>
        {name.slice(0, cut)}
      </QueltText>
      {cut < name.length && (
        <QueltText {...text} numberOfLines={1} style={[text.style, styles.end]}>
          {name.slice(cut)}
        </QueltText>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  line: { flexDirection: 'row', maxWidth: '100%' },
  beginning: { flexShrink: 1 },
  end: { flexShrink: 0 },
});
