import { apiClient } from '@/api/requests/api-client';
import { getDeviceId } from '@/api/session/device-id';
import { performLocalLogout } from '@/api/session/end-session';
import { useGlobalState } from '@/api/session/global-state';
import { leaveCall } from '@/calls/call-control';
import { useFarewell } from '@/messaging/use-farewell';
import { wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';

/** so long the word to the server may take */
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

/** Ends the session on this device, whatever the server answers. */
export function useSignOut() {
  const { authToken, fcmToken } = useGlobalState();
  const signOut = async () => {
    const logout = leaveCall()
      .then(() => logoutUser(authToken, fcmToken))
      .catch((failure) => log.error('Error in API Logout (proceeding with local logout):', failure));
    await Promise.race([logout, wait(LOGOUT_MS)]);
    await performLocalLogout();
  };
  const { ask, isSending } = useFarewell({
    title: 'Confirm Logout',
    question: 'Are you sure you want to logout?',
    action: 'Logout',
    verb: 'log out',
    end: signOut,
  });
  return { handleLogout: ask, isSending };
}
