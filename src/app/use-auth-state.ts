import { useCallback, useEffect, useRef, useState } from 'react';
import { endSession } from '@/api/session/end-session';
import { useGlobalState } from '@/api/session/global-state';
import { readSession, retrieveUserSessionWithStatus } from '@/api/session/session';
import { ensureToken } from '@/api/session/token-refresh';
import { useSetUser, useSetUserToken } from '@/chat/store/chat-store';
import { initialUserData, type UserSession } from '@/chat/user-data';
import { appState } from '@/platform/app/app-state';
import { network } from '@/platform/app/network';
import { startOthersAnew } from '@/platform/app/other-windows';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';

/** `userToken` is null when nobody is signed in. Until `initialized` the session is still being found out. */
type AuthState = { userToken: string | null; initialized: boolean };

const SIGNED_OUT: AuthState = { userToken: null, initialized: true };

/** Restores the stored session at the start, and follows sign-in and sign-out. */
export function useAuthState(): AuthState {
  const { setAuthToken, setUserData } = useGlobalState();
  const setUser = useSetUser();
  const setUserToken = useSetUserToken();
  const [state, setState] = useState<AuthState>({ userToken: null, initialized: false });
  const [isLocked, setLocked] = useState(false);
  const [isUnconfirmed, setUnconfirmed] = useState(false);
  // Counts sign-ins and sign-outs: a restore that one of them overtook has nothing more to say.
  const turn = useRef(0);

  /** Whatever ended the session, the screens and connections that live on it stop here. */
  const leave = useCallback(() => {
    setAuthToken(null);
    setUserData(initialUserData);
    setUserToken('');
    setUser(null);
    setState(SIGNED_OUT);
  }, [setAuthToken, setUserData, setUser, setUserToken]);

  const enter = useCallback(
    ({ token, user }: UserSession) => {
      setAuthToken(token);
      setUserData(user);
      setUserToken(token);
      setUser({ ...user, id: user._id });
      setState({ userToken: token, initialized: true });
    },
    [setAuthToken, setUserData, setUser, setUserToken],
  );

  const restore = useCallback(async () => {
    const mine = ++turn.current;
    const overtaken = () => mine !== turn.current;
    try {
      const { session, isLocked: locked } = await retrieveUserSessionWithStatus();
      if (overtaken()) return;
      if (!session) {
        setLocked(Boolean(locked));
        setState({ userToken: null, initialized: !locked });
        return;
      }
      setLocked(false);
      const stored = JSON.parse(session) as Partial<UserSession>;
      if (!stored.token || !stored.user) return void (await endSession('data'));
      const token = await ensureToken();
      if (overtaken()) return;
      if (token === 'refused') return void (await endSession('data'));
      // A refresh has replaced the token meanwhile.
      const current = await readSession();
      if (overtaken()) return;
      if (!current) {
        log.warn('[AppNavigator] Session disappeared after validation');
        return leave();
      }
      setUnconfirmed(token === 'unreachable');
      enter(current);
    } catch (failure) {
      log.error('Error in getUserData:', failure);
      if (overtaken()) return;
      setLocked(false);
      leave();
    }
  }, [enter, leave]);

  useEffect(() => void restore(), [restore]);

  useEffect(
    () =>
      events.on('token', (token) => {
        turn.current++;
        setUnconfirmed(false);
        if (token) setState({ userToken: token, initialized: true });
        else leave();
        startOthersAnew();
      }),
    [leave],
  );

  // Before the first unlock the key store can't be read: that is no sign-out, so ask again.
  useEffect(() => {
    if (!isLocked) return;
    const retry = setTimeout(restore, 1000);
    const stop = appState.onChange((next) => next === 'active' && restore());
    return () => {
      clearTimeout(retry);
      stop();
    };
  }, [isLocked, restore]);

  // The server couldn't be asked whether the session still stands. People go on with what is on the device until it answers.
  useEffect(() => {
    if (!isUnconfirmed) return;
    let pause = 2000;
    let timer: ReturnType<typeof setTimeout>;
    let ended = false;
    const ask = async () => {
      clearTimeout(timer);
      const token = await ensureToken();
      if (ended) return;
      if (token === 'unreachable') {
        timer = setTimeout(ask, pause);
        pause = Math.min(pause * 2, 60_000);
        return;
      }
      setUnconfirmed(false);
      if (token === 'refused') await endSession('data');
    };
    timer = setTimeout(ask, pause);
    const stop = network.onChange((reachable) => reachable && ask());
    return () => {
      ended = true;
      clearTimeout(timer);
      stop();
    };
  }, [isUnconfirmed]);

  return state;
}
