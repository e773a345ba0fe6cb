import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';

/** Stands in a screen that fills the window. */
export const AboveKeyboard = ({ children }: { children: ReactNode }) => <View style={styles.layer}>{children}</View>;

const styles = StyleSheet.create({ layer: { position: 'absolute', inset: 0, zIndex: 1000 } });
