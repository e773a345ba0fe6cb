import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import { SPACING_24 } from '@/ui/design';

/** Fills a phone's height, scrolls where that is too little, and stays together in the middle of a large window. */
export function FormColumn({ children }: { children: ReactNode }) {
  const { width, height } = useWindowDimensions();
  const isLarge = width >= 600 && height >= 600;
  return (
    <ScrollView
      keyboardShouldPersistTaps="handled"
      alwaysBounceVertical={false}
      style={styles.scroll}
      contentContainerStyle={[styles.page, isLarge && styles.centred]}
    >
      <View style={[styles.column, isLarge ? styles.block : styles.whole]}>{children}</View>
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  scroll: { width: '100%' },
  page: { flexGrow: 1, alignItems: 'center' },
  centred: { justifyContent: 'center' },
  column: { width: '100%', maxWidth: 480, paddingHorizontal: SPACING_24 },
  whole: { flexGrow: 1 },
  block: { minHeight: 460 },
});
