import { useRef } from 'react';
import { apiClient } from '@/api/api-client';
import { getDeviceId } from '@/api/device-id';
import { endSession } from '@/api/end-session';
import { useGlobalState } from '@/api/global-state';
import { useMessageService } from '@/messaging/use-message-service';
import { alerts } from '@/platform/alerts';
import { wait } from '@/platform/clock';
import { log } from '@/platform/log';
import { apiUrl } from '@/platform/settings';
import { useSocket } from '@/realtime/socket-provider';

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
  const { isConnected } = useSocket();
  const latest = useRef(isConnected);
  latest.current = isConnected;
  const isRunning = useRef(false);

  const unsent = () =>
    countUnsent().catch((failure) => {
      log.error('What is still to be sent could not be counted:', failure);
      return 0;
    });

  const signOut = async () => {
    const logout = logoutUser(authToken, fcmToken).catch((failure) =>
      log.error('Error in API Logout (proceeding with local logout):', failure),
    );
    await Promise.race([logout, wait(LOGOUT_MS)]);
    await endSession('keys');
  };

  /** One at a time: people press again while the last messages leave. */
  const once = (step: () => Promise<void>) => async () => {
    if (isRunning.current) return;
    isRunning.current = true;
    await step().finally(() => {
      isRunning.current = false;
    });
  };

  const sendAndSignOut = once(async () => {
    await Promise.race([retryPendingMessages(), wait(SENDING_MS)]);
    const left = await unsent();
    if (!left) return signOut();
    alerts.show(`${countOf(left)} couldn't be sent`, 'If you log out now, they are lost.', [
      { text: 'Stay', style: 'cancel' },
      { text: 'Logout', style: 'destructive', onPress: () => void once(signOut)() },
    ]);
  });

  const handleLogout = async () => {
    const waiting = await unsent();
    const isLost = waiting > 0 && !latest.current;
    const notice = isLost
      ? `${countOf(waiting)} can't be sent without a connection. If you log out now, they are lost.`
      : `${countOf(waiting)} will be sent first.`;
    alerts.show('Confirm Logout', `${waiting ? `${notice}\n\n` : ''}Are you sure you want to logout?`, [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Logout', onPress: () => void (isLost ? once(signOut) : sendAndSignOut)() },
    ]);
  };

  return { handleLogout };
}
