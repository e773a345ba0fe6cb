import { useCallback } from 'react';
import { AuthRequestError } from '@/api/session/auth-requests';
import { useToken } from '@/api/session/auth-token';
import { useGlobalState } from '@/api/session/global-state';
import { prepareDeviceFor } from '@/api/session/personal-data';
import { storeUserSession } from '@/api/session/session';
import { useSetUser, useSetUserToken } from '@/chat/store/chat-store';
import type { UserSession } from '@/chat/user-data';
import { events } from '@/platform/basics/events';

/** Turns a sign-in response into a signed-in app. */
export function useCompleteSignIn() {
  const { saveToken } = useToken();
  const { setUserData, setAuthToken } = useGlobalState();
  const setUser = useSetUser();
  const setUserToken = useSetUserToken();

  return useCallback(
    async (session: UserSession) => {
      if (!session.token || !session.user?._id) throw new AuthRequestError("The server's answer can't be used. Please try again.", 200);
      await prepareDeviceFor(session.user._id);
      if (!(await storeUserSession(session))) throw new Error("Couldn't keep your sign-in on this device. Please try again.");
      await saveToken(session.token);
      setUserData(session.user);
      setAuthToken(session.token);
      setUserToken(session.token);
      setUser({ ...session.user, id: session.user._id });
      // Once more: only now do the global state and the chat store hold the person.
      events.emit('token', session.token);
    },
    [saveToken, setUserData, setAuthToken, setUser, setUserToken],
  );
}
