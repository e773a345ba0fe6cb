/*
 * Two effects pass a push token along. The first fetches it, follows later changes and, once
 * keepPushToken has taken it for the user, puts it into the global state; the second waits until
 * that state, a connection, a user and devicesRepo are all there, then has the token named in the
 * device's row.
 */
import { useEffect } from 'react';
import { fetchPushToken, keepPushToken, nameTokenInRow } from '@/api/requests/push-token';
import { useGlobalState } from '@/api/session/global-state';
import { useDatabase } from '@/data/use-database';
import { useSocket } from '@/line/socket-provider';
import { log } from '@/platform/basics/log';
import { pushMessages } from '@/platform/system/push-messages';

/** Sees to it that the signed-in person's pushes come to this phone. */
export function usePushToken() {
  const { userData, fcmToken, setFcmToken, setFirebaseAuthenticationToken } = useGlobalState();
  const { devicesRepo } = useDatabase();
  const { isConnected } = useSocket();
  const userId = userData._id;
  useEffect(() => {
    if (!pushMessages.isAvailable() || !userId) return;
    const take = async (token: string) => {
      // Comes before the setters: when it rejects, the global state keeps its former token and the
      // second effect isn't started by this one.
      await keepPushToken(userId, token);
      setFcmToken(token);
      setFirebaseAuthenticationToken(token);
    };
    const failed = (failure: unknown) => log.error('[useFcmToken] Error in validateFCMToken:', failure);
    fetchPushToken().then(take).catch(failed);
    return pushMessages.onToken((token) => void take(token).catch(failed));
  }, [userId, setFcmToken, setFirebaseAuthenticationToken]);

  // After each connection: the device of somebody who has just signed in gets its row with the first.
  useEffect(() => {
    if (!pushMessages.hasOneToken || !isConnected || !userId || !fcmToken || !devicesRepo) return;
    nameTokenInRow(devicesRepo, userId, fcmToken, 'android').catch((failure) =>
      log.error('[useFcmToken] Failed to save FCM token to device:', failure),
    );
  }, [isConnected, userId, fcmToken, devicesRepo]);
}
