import { useCallback } from 'react';
import { AuthRequestError } from '@/api/session/auth-requests';
import { useToken } from '@/api/session/auth-token';
import { prepareDeviceFor } from '@/api/session/personal-data';
import { storeUserSession } from '@/api/session/session';
import { useChatStore } from '@/chat/store/chat-store';
import type { UserSession } from '@/chat/user-data';

/** Turns a sign-in response into a signed-in app. */
export function useCompleteSignIn() {
  const { saveToken } = useToken();
  const setSession = useChatStore((state) => state.setSession);

  return useCallback(
    async (session: UserSession) => {
      if (!session.token || !session.user?._id) throw new AuthRequestError("The server's answer can't be used. Please try again.", 200);
      await prepareDeviceFor(session.user._id);
      if (!(await storeUserSession(session))) throw new Error("Couldn't keep your sign-in on this device. Please try again.");
      setSession(session);
      await saveToken(session.token);
    },
    [saveToken, setSession],
  );
}
