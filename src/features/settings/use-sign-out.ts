import { useNavigation } from '@react-navigation/native';
import { apiClient } from '@/api/requests/api-client';
import { getDeviceId } from '@/api/session/device-id';
import { performLocalLogout } from '@/api/session/end-session';
import { useGlobalState } from '@/api/session/global-state';
import { useLastBackupInfo } from '@/backup/backup-settings';
import { leaveCall } from '@/calls/call-control';
import { isGuest } from '@/chat/user-data';
import { useFarewell } from '@/messaging/use-farewell';
import { ROUTES } from '@/navigation/routes';
import { wait } from '@/platform/basics/clock';
import { features } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';

/** so long the word to the server may take */
const LOGOUT_MS = 5000;

type LogoutRequest = { deviceId: string; fcmToken: string | null };

/** Tells the server that this device signs out and which push token it gives up. */
const logoutUser = (authToken: string | null) => (request: LogoutRequest) =>
  apiClient.post(`${apiUrl()}/auth/logout`, request, {
    // Replaced by the stored session's token wherever one is stored.
    headers: { Authorization: `Bearer ${authToken}` },
    // A session that has ended already is what is wanted.
    validateStatus: (status) => status < 300 || status === 401,
  });

const QUESTION = 'Are you sure you want to logout?';

/** What the person loses by signing out, and the way to a backup. */
function useLosses() {
  const { userData } = useGlobalState();
  const { navigate } = useNavigation();
  const { lastBackupAt } = useLastBackupInfo();
  if (isGuest(userData))
    return { question: `${QUESTION} The messages on this device are deleted, and a guest account can't be entered again.` };
  if (lastBackupAt !== null || !features.cloudBackup) return { question: `${QUESTION} The messages on this device are deleted.` };
  return {
    question: `${QUESTION} The messages on this device are deleted, and you have no backup of them.`,
    instead: { text: 'Back up first', onPress: () => navigate(ROUTES.STORAGE_DATA_SCREEN) },
  };
}

/** Ends the session on this device, whatever the server answers. */
export function useSignOut() {
  const { authToken, fcmToken } = useGlobalState();
  const losses = useLosses();
  const signOut = async () => {
    const logout = leaveCall()
      .then(() => getDeviceId().catch(() => ''))
      .then((deviceId) => logoutUser(authToken)({ deviceId, fcmToken: fcmToken || null }))
      .catch((failure) => log.error('Error in API Logout (proceeding with local logout):', failure));
    await Promise.race([logout, wait(LOGOUT_MS)]);
    await performLocalLogout();
  };
  const { ask, isSending } = useFarewell({
    title: 'Confirm Logout',
    ...losses,
    action: 'Logout',
    verb: 'log out',
    end: signOut,
  });
  return { handleLogout: ask, isSending };
}
