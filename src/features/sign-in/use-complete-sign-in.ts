import { createContext, useCallback, useContext } from 'react';
import { AuthRequestError, closeSession, signInAsGuest } from '@/api/session/auth-requests';
import { useToken } from '@/api/session/auth-token';
import { lastPerson, rememberPerson } from '@/api/session/last-person';
import { storeUserSession } from '@/api/session/session';
import { oweHistory } from '@/backup/history/owed-history';
import type { UserSession } from '@/chat/user-data';
import { alerts } from '@/platform/system/alerts';

type Door = {
  /** What keeps something of the last person clears it before anybody is let in, so all of the app has to be there. */
  waitForApp?: () => Promise<unknown>;
  setSession?: (session: UserSession) => void;
};

/** Where the sign-in screens lead to. */
export const DoorContext = createContext<Door>({});

/** A session may have ended by itself: that person's chats are still here, and perhaps nowhere else. */
async function mayReplaceChats(userId?: string): Promise<boolean> {
  const last = await lastPerson();
  if (!last || last.id === userId) return true;
  return new Promise((answer) =>
    alerts.show(
      `${last.name}’s chats are still on this device`,
      'Before somebody else comes in they are deleted here, with the keys that open them. What isn’t in a backup or on another device is lost.',
      [
        { text: 'Cancel', style: 'cancel', onPress: () => answer(false) },
        { text: 'Delete and go on', style: 'destructive', onPress: () => answer(true) },
      ],
    ),
  );
}

/** Turns a sign-in response into a signed-in app, unless that would delete somebody else's chats and the person decides against it. */
export function useCompleteSignIn() {
  const { saveToken } = useToken();
  const { waitForApp, setSession } = useContext(DoorContext);

  return useCallback(
    async (session: UserSession, { isDecided = false } = {}) => {
      if (!session.token || !session.user?._id) throw new AuthRequestError("The server's answer can't be used. Please try again.", 200);
      if (!isDecided && !(await mayReplaceChats(session.user._id))) return void closeSession(session.token);
      const isBack = (await lastPerson())?.id === session.user._id;
      await waitForApp?.();
      const { prepareDeviceFor } = await import('@/api/session/personal-data');
      await prepareDeviceFor(session.user._id);
      if (!isBack) await oweHistory(session.user);
      if (!(await storeUserSession(session))) throw new Error("Couldn't keep your sign-in on this device. Please try again.");
      await rememberPerson(session.user);
      setSession?.(session);
      await saveToken(session.token);
    },
    [saveToken, waitForApp, setSession],
  );
}

/** A guest is always somebody new, so the question comes before there is one. */
export function useDemo() {
  const completeSignIn = useCompleteSignIn();
  return useCallback(async () => {
    if (await mayReplaceChats()) await completeSignIn(await signInAsGuest(), { isDecided: true });
  }, [completeSignIn]);
}
