import { createBottomTabNavigator } from '@react-navigation/bottom-tabs';
import { type NavigationState, useRoute } from '@react-navigation/native';
import { memo, useState } from 'react';
import { Platform, StyleSheet, type ViewStyle } from 'react-native';
import { HomeScreen } from '@/features/home/HomeScreen';
import { ProfileScreen } from '@/features/settings/ProfileScreen';
import { tabsName } from '@/navigation/tabs-name';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';

const Tab = createBottomTabNavigator();

const TABS = [
  { name: tabsName.chats, component: HomeScreen, glyph: GLYPHS['bubble-left-and-bubble-right'] },
  { name: tabsName.profile, component: ProfileScreen, glyph: GLYPHS['person-circle'] },
];

/** Without this a browser's keyboard would go through the tab behind. */
const UNSEEN = { visibility: 'hidden' } as ViewStyle;
const isChosen = ({ key }: { key: string }, { routes, index }: NavigationState) => routes[index]?.key === key;

/** Which tab was chosen last. When the window becomes wide or narrow, the tabs begin anew in another place. */
let last: { home: string; tab: string | undefined } | undefined;

export const BottomTabNavigator = memo(function BottomTabNavigator() {
  const { colors } = useTheme();
  const { key: home } = useRoute();
  const [initialTab] = useState(() => (last?.home === home ? last.tab : undefined));
  const tint = (focused: boolean) => (focused ? colors.blue : colors.tab_unselected);
  return (
    <Tab.Navigator
      initialRouteName={initialTab}
      screenListeners={{
        state: ({ data: { state } }) => {
          last = { home, tab: state.routes[state.index]?.name };
        },
      }}
      screenOptions={({ route, navigation }) => ({
        headerShown: false,
        sceneStyle: isChosen(route, navigation.getState()) ? undefined : UNSEEN,
        tabBarHideOnKeyboard: true,
        tabBarLabelPosition: 'below-icon',
        tabBarItemStyle: { paddingTop: Platform.OS === 'ios' ? 4 : 8 },
        tabBarStyle: {
          height: Platform.OS === 'ios' ? 93 : 70,
          backgroundColor: colors.surface_elevated,
          borderTopColor: colors.separator_opaque,
          borderTopWidth: StyleSheet.hairlineWidth,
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
