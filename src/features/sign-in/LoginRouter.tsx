/*
 * Asks whose session was the last and only then mounts the stack, because the answer decides which
 * screen it opens on. A known person with a password starts at the form, a guest or nobody at the
 * landing screen.
 */
import type { ParamListBase, Router, StackNavigationState } from '@react-navigation/native';
import { createNativeStackNavigator } from '@react-navigation/native-stack';
import { useEffect, useState } from 'react';
import { type LastPerson, lastPerson } from '@/api/session/last-person';
import { ROUTES } from '@/navigation/routes';
import { log } from '@/platform/basics/log';
import { LandingScreen } from './LandingScreen';
import { LoginScreen } from './LoginScreen';

const Stack = createNativeStackNavigator();

type StackRouter = Pick<Router<StackNavigationState<ParamListBase>, never>, 'getInitialState'>;

/** Opens the form at once, with the first screen beneath it. */
const atForm = (router: StackRouter): StackRouter => ({
  // Adds the form to the stack's own initial state. One route at index 0 becomes two with index 1,
  // so going back from the form leads to the landing screen.
  getInitialState(options) {
    const state = router.getInitialState(options);
    return { ...state, index: state.routes.length, routes: [...state.routes, { key: 'form', name: ROUTES.LOGIN }] };
  },
});

/** Whose session has ended by itself is led to the form; a guest, who has no password, isn't. */
export function LoginRouter() {
  // Undefined while the answer is awaited, null when there is nobody.
  const [ended, setEnded] = useState<LastPerson | null>();
  useEffect(() => {
    const settle = (failure: unknown) => {
      log.warn('Whose session has ended is unknown:', failure);
      return null;
    };
    // A failure turns into null, so the stack still appears, at the landing screen.
    void lastPerson().catch(settle).then(setEnded);
  }, []);

  // The navigator takes its initial state when it mounts, so it can't be drawn before the answer.
  if (ended === undefined) return null;
  return (
    <Stack.Navigator screenOptions={{ headerShown: false }} UNSTABLE_router={ended && !ended.isGuest ? atForm : undefined}>
      <Stack.Screen name={ROUTES.LANDINGSCREEN}>{() => <LandingScreen hasEnded={Boolean(ended?.isGuest)} />}</Stack.Screen>
      <Stack.Screen name={ROUTES.LOGIN}>{() => <LoginScreen ended={ended?.isGuest ? null : ended} />}</Stack.Screen>
    </Stack.Navigator>
  );
}
