import { createNativeStackNavigator } from '@react-navigation/native-stack';
import { useEffect, useMemo } from 'react';
import { useChatStore } from '@/chat/store/chat-store';
import { LoginRouter } from '@/features/sign-in/LoginRouter';
import { DoorContext } from '@/features/sign-in/use-complete-sign-in';
import { ROUTES } from '@/navigation/routes';
import { later } from '@/ui/components/waiting/later';
import { AppRouter } from './AppRouter';
import { SplashScreen } from './SplashScreen';
import { useAuthState } from './use-auth-state';

const Stack = createNativeStackNavigator();
const ThreadScreen = later(() => import('@/features/conversation/ThreadScreen').then((loaded) => loaded.ThreadScreen), { isWhole: true });

/** Shows the splash until the session is known, then the signed-in screens or the sign-in ones. */
export function AppNavigator({ onAuthInitialized }: { onAuthInitialized: () => void }) {
  const { userToken, initialized } = useAuthState();
  const setSession = useChatStore((state) => state.setSession);
  const door = useMemo(() => ({ setSession }), [setSession]);
  useEffect(() => {
    if (initialized) onAuthInitialized();
  }, [initialized, onAuthInitialized]);

  if (!initialized) return <SplashScreen />;
  return (
    <DoorContext value={door}>
      <Stack.Navigator screenOptions={{ headerShown: false }}>
        {userToken ? (
          <Stack.Screen name="appRouter" component={AppRouter} options={{ animation: 'none' }} />
        ) : (
          <Stack.Screen name="loginRouter" component={LoginRouter} options={{ animation: 'none' }} />
        )}
        <Stack.Screen name={ROUTES.THREAD} component={ThreadScreen} options={{ animation: 'slide_from_right' }} />
      </Stack.Navigator>
    </DoorContext>
  );
}
