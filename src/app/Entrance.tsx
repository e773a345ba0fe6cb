import { DefaultTheme, NavigationContainer } from '@react-navigation/native';
import { createNativeStackNavigator } from '@react-navigation/native-stack';
import { useEffect, useMemo } from 'react';
import { LoginRouter } from '@/features/sign-in/LoginRouter';
import { DoorContext } from '@/features/sign-in/use-complete-sign-in';
import { tabTitle } from '@/navigation/tab-title';
import { hideLaunchScreen } from '@/platform/app/launch-screen';
import { events } from '@/platform/basics/events';
import { showsSignIn, startOthersAnew } from '@/platform/tabs/other-windows';
import { OverlayProvider } from '@/ui/components/overlay/overlay';
import { useTheme } from '@/ui/design';
import { fontsSettled } from '@/ui/design/typography/load-fonts';
import { Frame } from './Frame';

const Stack = createNativeStackNavigator();
const linking = { prefixes: [], config: { screens: { loginRouter: 'login' } } };

function Screens() {
  const { colors, colorScheme } = useTheme();
  const theme = { ...DefaultTheme, dark: colorScheme === 'dark', colors: { ...DefaultTheme.colors, background: colors.surface_elevated } };
  return (
    <NavigationContainer theme={theme} linking={linking as never} documentTitle={{ formatter: tabTitle }}>
      <Stack.Navigator screenOptions={{ headerShown: false }}>
        <Stack.Screen name="loginRouter" component={LoginRouter} options={{ animation: 'none' }} />
      </Stack.Navigator>
    </NavigationContainer>
  );
}

type Props = { loadApp: () => Promise<unknown>; onEntered: () => void };

/** The sign-in screens by themselves, for a browser that has only loaded these. */
export function Entrance({ loadApp, onEntered }: Props) {
  const door = useMemo(() => ({ waitForApp: loadApp }), [loadApp]);
  useEffect(() => {
    showsSignIn(true);
    // The launch screen stays until the fonts are there, lest the texts jump.
    void fontsSettled.finally(() => {
      hideLaunchScreen();
      void loadApp();
    });
    return events.on('token', (token) => {
      if (!token) return;
      startOthersAnew('signed in');
      onEntered();
    });
  }, [loadApp, onEntered]);
  return (
    <Frame>
      <OverlayProvider>
        <DoorContext value={door}>
          <Screens />
        </DoorContext>
      </OverlayProvider>
    </Frame>
  );
}
