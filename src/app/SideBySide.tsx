import { type ParamListBase, type StackNavigationState, useNavigationState } from '@react-navigation/native';
import type { ReactElement, ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useChatStore } from '@/chat/store/chat-store';
import { ROUTES } from '@/navigation/routes';
import { useFocusReturn } from '@/platform/screen/focus-return';
import { LIST_WIDTH, PlaceContext, useIsSideBySide, usePlace } from '@/platform/screen/screen-size';
import { Blank } from '@/ui/components/waiting/Blank';
import { useTheme } from '@/ui/design';
import { BottomTabNavigator } from './BottomTabNavigator';

type Props = {
  state: StackNavigationState<ParamListBase>;
  descriptors: Record<string, { render: () => ReactElement }>;
  children: ReactNode;
};

/** A wide window keeps the home screen at the left of whatever is opened. Only pictures and videos cover it. */
export function SideBySide({ state, descriptors, children }: Props) {
  const { colors } = useTheme();
  const isWide = useIsSideBySide();
  const [home] = state.routes;
  useFocusReturn(state.routes[state.index]?.key);
  const isCovered = state.routes[state.index]?.name === ROUTES.MEDIA_PREVIEW_SCREEN;
  return (
    <View style={styles.window}>
      {isWide && home?.name === ROUTES.HOME && (
        <View style={[styles.list, { borderRightColor: colors.separator_opaque }, isCovered && styles.covered]}>
          <PlaceContext value="list">{descriptors[home.key]?.render()}</PlaceContext>
        </View>
      )}
      <View style={styles.rest}>
        <PlaceContext value={isWide ? 'beside' : 'alone'}>{children}</PlaceContext>
      </View>
    </View>
  );
}

/** The base of the stack. While the home screen stands at the left, its own place in the stack is free. */
export const Home = () => (usePlace() === 'beside' ? <FreePlace /> : <BottomTabNavigator />);

function FreePlace() {
  const { colors } = useTheme();
  const hasChoice = useChatStore(({ conversations }) => conversations.length > 0);
  const isChats = useNavigationState(({ routes }) => !routes[0]?.state?.index);
  return (
    <View style={[styles.free, { backgroundColor: colors.fill_primary }]}>
      {hasChoice && isChats && (
        <Blank glyph="bubble-left-and-bubble-right" title="Choose a conversation" text="It opens here, beside your list." />
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  window: { flex: 1, flexDirection: 'row' },
  list: { width: LIST_WIDTH, borderRightWidth: StyleSheet.hairlineWidth },
  covered: { display: 'none' },
  rest: { flex: 1 },
  free: { flex: 1 },
});
