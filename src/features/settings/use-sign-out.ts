import { useRef, useState } from 'react';
import { apiClient } from '@/api/requests/api-client';
import { getDeviceId } from '@/api/session/device-id';
import { endSession } from '@/api/session/end-session';
import { useGlobalState } from '@/api/session/global-state';
import { leaveCall } from '@/calls/call-control';
import { useMessageService } from '@/messaging/use-message-service';
import { network } from '@/platform/app/network';
import { clock, wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';
import { alerts } from '@/platform/system/alerts';

/** so long the last messages, and the word to the server, may take */
const SENDING_MS = 20_000;
const LOGOUT_MS = 5000;

/** Tells the server that this device signs out and which push token it gives up. */
async function logoutUser(authToken: string | null, fcmToken: string | null) {
  const deviceId = await getDeviceId().catch(() => '');
  await apiClient.post(
    `${apiUrl()}/auth/logout`,
    { deviceId, fcmToken: fcmToken || null },
    {
      // Replaced by the stored session's token wherever one is stored.
      headers: { Authorization: `Bearer ${authToken}` },
      // A session that has ended already is what is wanted.
      validateStatus: (status) => status < 300 || status === 401,
    },
  );
}

const countOf = (messages: number) => (messages === 1 ? '1 message' : `${messages} messages`);

/** Ends the session on this device, whatever the server answers. What hasn't been sent leaves first, or is given up knowingly. */
export function useSignOut() {
  const { authToken, fcmToken } = useGlobalState();
  const { countUnsent, retryPendingMessages } = useMessageService('sign-out');
  const isRunning = useRef(false);
  const [isSending, setIsSending] = useState(false);

  const unsent = () =>
    countUnsent().catch((failure) => {
      log.error('What is still to be sent could not be counted:', failure);
      return 0;
    });

  /** Gives how many messages are left when the line is gone, or has been given time enough. */
  const sendRest = async () => {
    const end = clock.now() + SENDING_MS;
    let left = await unsent();
    setIsSending(left > 0);
    while (left && network.isReachable() && clock.now() < end) {
      await Promise.race([retryPendingMessages(), wait(end - clock.now())]);
      left = await unsent();
      if (left) await wait(500);
    }
    setIsSending(false);
    return left;
  };

  const signOut = async () => {
    const logout = leaveCall()
      .then(() => logoutUser(authToken, fcmToken))
      .catch((failure) => log.error('Error in API Logout (proceeding with local logout):', failure));
    await Promise.race([logout, wait(LOGOUT_MS)]);
    await endSession('keys');
  };

  /** Those who were told that messages are lost aren't asked again. */
  const confirm = async (areLossesKnown: boolean) => {
    // People press again while the last messages leave.
    if (isRunning.current) return;
    isRunning.current = true;
    try {
      const left = await sendRest();
      if (!left || areLossesKnown) return await signOut();
      alerts.show(`${countOf(left)} couldn't be sent`, 'If you log out now, they are lost.', [
        { text: 'Stay', style: 'cancel' },
        { text: 'Logout', style: 'destructive', onPress: () => void signOut() },
      ]);
    } finally {
      isRunning.current = false;
    }
  };

  const handleLogout = async () => {
    const waiting = await unsent();
    const isLost = waiting > 0 && !network.isReachable();
    const notice = isLost
      ? `${countOf(waiting)} can't be sent without a connection. If you log out now, they are lost.`
      : `${countOf(waiting)} will be sent first.`;
    alerts.show('Confirm Logout', `${waiting ? `${notice}\n\n` : ''}Are you sure you want to logout?`, [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Logout', onPress: () => void confirm(isLost) },
    ]);
  };

  return { handleLogout, isSending };
}
