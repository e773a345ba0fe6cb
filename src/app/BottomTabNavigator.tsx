import { createBottomTabNavigator } from '@react-navigation/bottom-tabs';
import { type NavigationState, useRoute } from '@react-navigation/native';
import { memo, type ReactNode, useEffect, useState } from 'react';
import { Platform, type ViewStyle } from 'react-native';
import { create } from 'zustand';
import { HomeScreen } from '@/features/home/HomeScreen';
import { ProfileScreen } from '@/features/settings/ProfileScreen';
import { tabsName } from '@/navigation/tabs-name';
import { useIsLow } from '@/platform/screen/screen-size';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';
import { useSeparator } from '@/ui/design/theme/separator';

const Tab = createBottomTabNavigator();

const TABS = [
  { name: tabsName.chats, component: HomeScreen, glyph: GLYPHS['bubble-left-and-bubble-right'] },
  { name: tabsName.profile, component: ProfileScreen, glyph: GLYPHS['person-circle'] },
];

/** Without this a browser's keyboard would go through the tab behind. */
const UNSEEN = { visibility: 'hidden' } as ViewStyle;
const isChosen = ({ key }: { key: string }, { routes, index }: NavigationState) => routes[index]?.key === key;

/** Which tab is chosen. When the window becomes wide or narrow, the tabs begin anew in another place. */
export const useChosenTab = create<{ home?: string; tab?: string }>(() => ({}));

type LayoutProps = { home: string; tab: string | undefined; children: ReactNode };

function Noted({ home, tab, children }: LayoutProps) {
  useEffect(() => useChosenTab.setState({ home, tab }), [home, tab]);
  return children;
}

export const BottomTabNavigator = memo(function BottomTabNavigator() {
  const { colors } = useTheme();
  const line = useSeparator();
  const isLow = useIsLow();
  const { key: home } = useRoute();
  const [initialTab] = useState(() => {
    const last = useChosenTab.getState();
    return last.home === home ? last.tab : undefined;
  });
  const tint = (focused: boolean) => (focused ? colors.blue : colors.tab_unselected);
  return (
    <Tab.Navigator
      initialRouteName={initialTab}
      layout={({ state, children }) => (
        <Noted home={home} tab={state.routes[state.index]?.name}>
          {children}
        </Noted>
      )}
      screenOptions={({ route, navigation }) => ({
        headerShown: false,
        sceneStyle: isChosen(route, navigation.getState()) ? undefined : UNSEEN,
        tabBarHideOnKeyboard: true,
        tabBarLabelPosition: isLow ? 'beside-icon' : 'below-icon',
        tabBarActiveTintColor: colors.blue,
        tabBarInactiveTintColor: colors.tab_unselected,
        tabBarItemStyle: { paddingTop: isLow ? 0 : Platform.OS === 'ios' ? 4 : 8, borderRadius: 12 },
        tabBarStyle: {
          height: isLow ? 40 : Platform.OS === 'ios' ? 93 : 70,
          backgroundColor: colors.surface_elevated,
          borderTopColor: line.color,
          borderTopWidth: line.width,
        },
      })}
    >
      {TABS.map(({ name, component, glyph }) => (
        <Tab.Screen
          key={name}
          name={name}
          component={component}
          options={{
            tabBarIcon: ({ focused }) => (
              <QueltText Title2_Emphasized color={tint(focused)}>
                {glyph.char}
              </QueltText>
            ),
            tabBarLabel: ({ focused }) => (
              <QueltText Caption2Emphasized color={tint(focused)} style={{ textTransform: 'capitalize' }}>
                {name}
              </QueltText>
            ),
          }}
        />
      ))}
    </Tab.Navigator>
  );
});
