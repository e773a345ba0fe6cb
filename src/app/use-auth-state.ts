import { useCallback, useEffect, useRef, useState } from 'react';
import { dropSession } from '@/api/session/end-session';
import { rememberPerson } from '@/api/session/last-person';
import { clearSnapshots } from '@/api/session/personal-data';
import { readSession, retrieveUserSessionWithStatus } from '@/api/session/session';
import { ensureToken } from '@/api/session/token-refresh';
import { useChatStore, useUserToken } from '@/chat/store/chat-store';
import type { UserSession } from '@/chat/user-data';
import { appState } from '@/platform/app/app-state';
import { growingPause } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { network } from '@/platform/network/network';
import { showsSignIn, startOthersAnew } from '@/platform/tabs/other-windows';

/** `userToken` is null when nobody is signed in. Until `initialized` the session is still being found out. */
type AuthState = { userToken: string | null; initialized: boolean };

/** Restores the stored session at the start, and follows sign-in and sign-out. */
export function useAuthState(): AuthState {
  const userToken = useUserToken() || null;
  const setSession = useChatStore((state) => state.setSession);
  const [initialized, setInitialized] = useState(false);
  const [isLocked, setLocked] = useState(false);
  const [isUnconfirmed, setUnconfirmed] = useState(false);
  // Counts sign-ins and sign-outs: a restore that one of them overtook has nothing more to say.
  const turn = useRef(0);

  /** Whatever began or ended the session: the screens and connections that live on it start or stop here. */
  const settle = useCallback(
    (session: UserSession | null) => {
      setSession(session);
      setInitialized(true);
    },
    [setSession],
  );

  const restoreAuthState = useCallback(async () => {
    const mine = ++turn.current;
    const overtaken = () => mine !== turn.current;
    try {
      const { session, isLocked: locked } = await retrieveUserSessionWithStatus();
      if (overtaken()) return;
      if (!session) {
        if (!locked) clearSnapshots();
        setLocked(Boolean(locked));
        setInitialized(!locked);
        return;
      }
      setLocked(false);
      const stored = JSON.parse(session) as Partial<UserSession>;
      if (!stored.token || !stored.user) return void (await dropSession());
      const token = await ensureToken();
      if (overtaken()) return;
      if (token === 'refused') return void (await dropSession());
      // Read again: the validation may have refreshed the token.
      const current = await readSession();
      if (overtaken()) return;
      if (!current) {
        log.warn('[AppNavigator] Session disappeared after validation');
        return settle(null);
      }
      setUnconfirmed(token === 'unreachable');
      settle(current);
      rememberPerson(current.user).catch((failure) => log.warn('Whose chats are here could not be noted:', failure));
    } catch (failure) {
      log.error('Error in getUserData:', failure);
      if (overtaken()) return;
      setLocked(false);
      settle(null);
    }
  }, [settle]);

  useEffect(() => void restoreAuthState(), [restoreAuthState]);

  useEffect(
    () =>
      events.on('token', (token) => {
        turn.current++;
        setUnconfirmed(false);
        // A sign-in has stored its session already.
        if (token) setInitialized(true);
        else settle(null);
        startOthersAnew(token ? 'signed in' : 'signed out');
      }),
    [settle],
  );

  useEffect(() => showsSignIn(initialized && !userToken), [initialized, userToken]);

  // Before the first unlock the key store can't be read: that is no sign-out, so ask again.
  useEffect(() => {
    if (!isLocked) return;
    const retry = setTimeout(restoreAuthState, 1000);
    const stop = appState.onChange((next) => next === 'active' && restoreAuthState());
    return () => {
      clearTimeout(retry);
      stop();
    };
  }, [isLocked, restoreAuthState]);

  // The server couldn't be asked whether the session still stands. People go on with what is on the device until it answers.
  useEffect(() => {
    if (!isUnconfirmed) return;
    let failures = 0;
    let timer: ReturnType<typeof setTimeout>;
    let ended = false;
    const ask = async () => {
      clearTimeout(timer);
      const token = await ensureToken();
      if (ended) return;
      if (token === 'unreachable') {
        timer = setTimeout(ask, growingPause(++failures, 2000, 60_000));
        return;
      }
      setUnconfirmed(false);
      if (token === 'refused') await dropSession();
    };
    timer = setTimeout(ask, growingPause(0, 2000, 60_000));
    const stop = network.onChange((reachable) => reachable && ask());
    return () => {
      ended = true;
      clearTimeout(timer);
      stop();
    };
  }, [isUnconfirmed]);

  return { userToken, initialized };
}
