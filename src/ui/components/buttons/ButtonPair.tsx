import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { SPACING_8, SPACING_12 } from '@/ui/design';

/** The `style` of a button in a pair. With `long` words it takes more of the width than the other, and a line of its own where it must. */
export const half = { flex: 1, paddingHorizontal: SPACING_8 } as const;
export const long = { flexGrow: 1, paddingHorizontal: SPACING_8 } as const;

/** Two buttons side by side. */
export const ButtonPair = ({ children }: { children: ReactNode }) => <View style={styles.pair}>{children}</View>;

const styles = StyleSheet.create({ pair: { flexDirection: 'row', flexWrap: 'wrap', gap: SPACING_12 } });
