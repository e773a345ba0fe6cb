import { useNavigation } from '@react-navigation/native';
import { apiClient } from '@/api/requests/api-client';
import { getDeviceId } from '@/api/session/device-id';
import { performLocalLogout } from '@/api/session/end-session';
import { useGlobalState } from '@/api/session/global-state';
import { useLastBackupInfo } from '@/backup/backup-settings';
import { momentText } from '@/backup/backup-texts';
import { leaveCall } from '@/calls/call-control';
import { isGuest } from '@/chat/user-data';
import { SIGNED_OUT } from '@/data/messages/older-messages';
import { useDatabase } from '@/data/use-database';
import { useFarewell } from '@/messaging/use-farewell';
import { ROUTES } from '@/navigation/routes';
import { wait } from '@/platform/basics/clock';
import { features } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';
import { uploadOperation } from '@/sync/sync-connector';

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
  const { messagesRepo } = useDatabase();
  return async () => {
    if (isGuest(userData))
      return { question: `${QUESTION} The messages on this device are deleted, and a guest account can't be entered again.` };
    const plain = { question: `${QUESTION} The messages on this device are deleted.` };
    if (!features.cloudBackup) return plain;
    const instead = { text: 'Back up first', onPress: () => navigate(ROUTES.STORAGE_DATA_SCREEN) };
    if (lastBackupAt === null)
      return { question: `${QUESTION} The messages on this device are deleted, and you have no backup of them.`, instead };
    const backedUp = new Date(lastBackupAt);
    const newer = await messagesRepo.countMessages({ createdAt: backedUp.toISOString(), id: '' }).catch(() => 1);
    if (!newer) return plain;
    return { question: `${plain.question} Your last backup holds those up to ${momentText(backedUp)}.`, instead };
  };
}

/** Ends the session on this device, whatever the server answers. */
export function useSignOut() {
  const { authToken, fcmToken, userData } = useGlobalState();
  const losses = useLosses();
  const { devicesRepo } = useDatabase();
  /** The person's other devices send nobody here for older messages any more. */
  const sayEmpty = async (deviceId: string) => {
    const row = await devicesRepo.getDeviceByDeviceId(userData._id, deviceId);
    if (row) await uploadOperation('devices', 'PATCH', { device_id: deviceId, status: SIGNED_OUT }, row.id);
  };
  const signOut = async () => {
    const logout = leaveCall()
      .then(() => getDeviceId().catch(() => ''))
      .then(async (deviceId) => {
        await sayEmpty(deviceId).catch((failure) => log.warn('The other devices take this one for signed in:', failure));
        await logoutUser(authToken)({ deviceId, fcmToken: fcmToken || null });
      })
      .catch((failure) => log.error('Error in API Logout (proceeding with local logout):', failure));
    await Promise.race([logout, wait(LOGOUT_MS)]);
    await performLocalLogout();
  };
  const { ask, isSending } = useFarewell({
    title: 'Confirm Logout',
    question: losses,
    action: 'Logout',
    verb: 'log out',
    isDestructive: true,
    end: signOut,
  });
  return { handleLogout: ask, isSending };
}
