import { useRef } from 'react';
import { apiClient } from '@/api/api-client';
import { useToken } from '@/api/auth-token';
import { getDeviceId } from '@/api/device-id';
import { useGlobalState } from '@/api/global-state';
import { clearPersonalData } from '@/api/personal-data';
import { initialUserData } from '@/chat/user-data';
import { alerts } from '@/platform/alerts';
import { events } from '@/platform/events';
import { keyValue } from '@/platform/key-value';
import { log } from '@/platform/log';
import { apiUrl } from '@/platform/settings';

/** Tells the server that this device signs out and which push token it gives up. */
async function logoutUser(authToken: string | null, fcmToken: string | null) {
  const deviceId = await getDeviceId().catch(() => '');
  await apiClient.post(
    `${apiUrl()}/auth/logout`,
    { deviceId, fcmToken: fcmToken || null },
    // Replaced by the stored session's token wherever one is stored.
    { headers: { Authorization: `Bearer ${authToken}` } },
  );
}

/** Ends the session on this device, whatever the server answers. */
export function useSignOut() {
  const { authToken, fcmToken, setUserData, setAuthToken } = useGlobalState();
  const { removeToken } = useToken();
  const isRunning = useRef(false);

  const performLocalLogout = async () => {
    // Before anybody hears of the sign-out: who signs in next must find nothing of this person.
    await clearPersonalData();
    await keyValue.remove('fcmToken').catch((failure) => log.error('[FCM] The push token stays behind:', failure));
    await removeToken();
    setUserData(initialUserData);
    setAuthToken(null);
    events.emit('token', null);
  };

  const signOut = async () => {
    if (isRunning.current) return;
    isRunning.current = true;
    try {
      await logoutUser(authToken, fcmToken).catch((failure) => log.error('Error in API Logout (proceeding with local logout):', failure));
      await performLocalLogout();
    } finally {
      isRunning.current = false;
    }
  };

  const handleLogout = () =>
    alerts.show('Confirm Logout', 'Are you sure you want to logout?', [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Logout', onPress: () => void signOut() },
    ]);

  return { handleLogout };
}
