/*
 * Lays out the navigator's content in one pane or two. On a wide window whose stack begins with
 * the home route, that route's descriptor is rendered in a column of fixed width and the
 * navigator's children take the rest; otherwise the children fill the window. PaneContext tells
 * the content which pane it is in. Home reads it and gives way to an empty-state panel when it is
 * `beside`, so the tabs aren't drawn twice.
 */
import type { ParamListBase, StackNavigationState } from '@react-navigation/native';
import { type ReactElement, type ReactNode, useEffect, useLayoutEffect } from 'react';
import { StyleSheet, View } from 'react-native';
import { ROUTES } from '@/navigation/routes';
import { tabsName } from '@/navigation/tabs-name';
import { useFocusReturn } from '@/platform/focus/focus-return';
import { changed } from '@/platform/screen/early-press';
import { LIST_WIDTH, PaneContext, useIsSideBySide, usePane } from '@/platform/screen/screen-size';
import { useIsListSeen } from '@/ui/components/overlay/sheet-place';
import { Blank } from '@/ui/components/waiting/Blank';
import { useTheme } from '@/ui/design';
import { useSeparator } from '@/ui/design/theme/separator';
import { BottomTabNavigator, useChosenTab } from './BottomTabNavigator';

type Props = {
  state: StackNavigationState<ParamListBase>;
  descriptors: Record<string, { render: () => ReactElement }>;
  children: ReactNode;
};

/** A wide window keeps the home screen at the left of whatever is opened. Only pictures and videos cover it. */
export function SideBySide({ state, descriptors, children }: Props) {
  const line = useSeparator();
  const isWide = useIsSideBySide();
  const [home] = state.routes;
  // The key, not the name: a second screen of the same route still counts as a change.
  const front = state.routes[state.index]?.key;
  useFocusReturn(front);
  // Runs before paint, at mount and whenever another screen comes to the front.
  useLayoutEffect(changed, [front]);
  const isCovered = state.routes[state.index]?.name === ROUTES.MEDIA_PREVIEW_SCREEN;
  const hasList = isWide && home?.name === ROUTES.HOME;
  // A covered list is hidden by `display: 'none'` and stays mounted, so its state outlives a visit
  // to the preview.
  const isSeen = hasList && !isCovered;
  useEffect(() => {
    useIsListSeen.setState({ isSeen });
    // Runs at unmount too, so `isSeen` doesn't stay true for a layout that is gone.
    return () => useIsListSeen.setState({ isSeen: false });
  }, [isSeen]);
  return (
    <View style={styles.window}>
      {hasList && (
        <View style={[styles.list, { borderRightColor: line.color, borderRightWidth: line.width }, isCovered && styles.covered]}>
          <PaneContext value="list">{descriptors[home.key]?.render()}</PaneContext>
        </View>
      )}
      <View style={styles.rest}>
        <PaneContext value={isWide ? 'beside' : 'alone'}>{children}</PaneContext>
      </View>
    </View>
  );
}

/** The base of the stack. While the home screen stands at the left, its own place in the stack is free. */
export const Home = () => (usePane() === 'beside' ? <FreePlace /> : <BottomTabNavigator />);

function FreePlace() {
  const { colors } = useTheme();
  const isProfile = useChosenTab(({ tab }) => tab === tabsName.profile);
  return (
    <View style={[styles.free, { backgroundColor: colors.fill_primary }]}>
      {isProfile ? (
        <Blank glyph="person-circle" title="Your profile and settings" text="What you choose there opens here." />
      ) : (
        <Blank glyph="bubble-left-and-bubble-right" title="Your conversations" text="Choose one or begin a new one. It opens here." />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  window: { flex: 1, flexDirection: 'row' },
  list: { width: LIST_WIDTH },
  covered: { display: 'none' },
  rest: { flex: 1 },
  free: { flex: 1 },
});
