/*
 * Draws a bar of tabs and, beneath it, the content of the chosen one. The choice is kept here, not
 * by the parent, which only hears of changes through `onTabChange`. Focus and press both lead to
 * `choose`, so moving the focus along the bar switches the content too.
 */
import { type ReactNode, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { tabStop, useGroupKeys } from '@/platform/focus/group-keys';
import { Touchable } from '@/platform/screen/touchable';
import { QueltText, SPACING_16, useTheme } from '@/ui/design';
import { useSeparator } from '@/ui/design/theme/separator';

/**
 * The labels are also the React keys and the identity of the tabs, so no two may be the same.
 */
type Props<Label extends string> = {
  tabs: readonly Label[];
  onTabChange?: (label: Label) => void;
  /** what lies beneath the bar; only the chosen tab's is drawn */
  children: (label: Label) => ReactNode;
};

export function TabBar<Label extends string>({ tabs, onTabChange, children }: Props<Label>) {
  const { colors } = useTheme();
  const line = useSeparator();
  // The first tab is chosen at the start, so `tabs` must hold at least one label.
  const [chosen, setChosen] = useState(tabs[0] as Label);
  const at = tabs.indexOf(chosen);
  const bar = useRef<View>(null);
  useGroupKeys(bar);
  const choose = (label: Label) => {
    // A tab can be focused and pressed in one go, or pressed when already chosen; this keeps
    // `onTabChange` to real changes.
    if (label === chosen) return;
    setChosen(label);
    onTabChange?.(label);
  };
  return (
    <View style={styles.whole}>
      <View ref={bar} role="tablist" style={[styles.bar, { backgroundColor: colors.fills_primary }]}>
        {tabs.map((label, index) => {
          const isChosen = index === at;
          // A line is drawn at a tab's right only between two tabs that aren't chosen. With four
          // tabs and the second chosen, only the third has one: the first borders on the chosen
          // tab, and the fourth is the last.
          const isApart = index !== tabs.length - 1 && !isChosen && index + 1 !== at;
          return (
            <Touchable
              key={label}
              role="tab"
              aria-selected={isChosen}
              activeOpacity={0.7}
              tabIndex={tabStop(isChosen)}
              onFocus={() => choose(label)}
              onPress={() => choose(label)}
              style={[styles.tab, isChosen && { backgroundColor: colors.background_tertiary, boxShadow: '0 1px 4px rgba(0, 0, 0, 0.12)' }]}
            >
              <QueltText FootnoteEmphasized={isChosen} FootnoteRegular={!isChosen} numberOfLines={1}>
                {label}
              </QueltText>
              {isApart && <View style={[styles.line, { width: line.width, backgroundColor: line.color }]} />}
            </Touchable>
          );
        })}
      </View>
      {children(chosen)}
    </View>
  );
}

const styles = StyleSheet.create({
  whole: { gap: SPACING_16 },
  bar: { flexDirection: 'row', padding: 2, borderRadius: 10 },
  // Equal padding, not equal widths: the longest label would be cut.
  tab: { flexGrow: 1, flexShrink: 1, minHeight: 36, borderRadius: 8, alignItems: 'center', justifyContent: 'center' },
  line: { position: 'absolute', right: 0, top: 10, bottom: 10 },
});
