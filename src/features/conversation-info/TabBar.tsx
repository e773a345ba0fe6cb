import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Touchable } from '@/platform/touchable';
import { QueltText, SPACING_16, useTheme } from '@/ui/design';

const TABS = ['Members', 'Media', 'Files'] as const;
export type Tab = (typeof TABS)[number];

/** Shows one part of the details at a time. */
export function TabBar({ onTabChange, children }: { onTabChange?: (tab: Tab) => void; children: (tab: Tab) => ReactNode }) {
  const { colors } = useTheme();
  const [selected, setSelected] = useState<Tab>('Members');
  const choose = (tab: Tab) => {
    setSelected(tab);
    onTabChange?.(tab);
  };
  return (
    <View style={styles.block}>
      <View role="tablist" style={[styles.bar, { backgroundColor: colors.fill_quaternary }]}>
        {TABS.map((tab) => (
          <Touchable
            key={tab}
            role="tab"
            aria-selected={tab === selected}
            onPress={() => choose(tab)}
            style={[styles.tab, tab === selected && { backgroundColor: colors.surface_elevated }]}
          >
            <QueltText SubheadEmphasized numberOfLines={1} color={tab === selected ? colors.labels_primary : colors.figure_secondary}>
              {tab}
            </QueltText>
          </Touchable>
        ))}
      </View>
      {children(selected)}
    </View>
  );
}

const styles = StyleSheet.create({
  block: { gap: SPACING_16 },
  bar: { flexDirection: 'row', borderRadius: 10, padding: 2 },
  tab: { flex: 1, height: 32, borderRadius: 8, alignItems: 'center', justifyContent: 'center' },
});
