import { StyleSheet, View } from 'react-native';
import { SPACING_12 } from '@/ui/design';

/** For the `style` of the two: as wide as each other, unless the words of one need more. */
export const HALF = { flexGrow: 1, minWidth: '46%', paddingHorizontal: 8 } as const;

/** Two buttons side by side, or below each other where their words wouldn't fit on one line. */
export const ButtonPair = ({ children }: { children: [React.ReactNode, React.ReactNode] }) => <View style={styles.pair}>{children}</View>;

const styles = StyleSheet.create({ pair: { flexDirection: 'row', flexWrap: 'wrap', gap: SPACING_12 } });
