import { useEffect, useState } from 'react';
import { fetchPushToken, keepPushToken, nameTokenInRow, useUpdateUserFcmToken } from '@/api/requests/push-token';
import { useGlobalState } from '@/api/session/global-state';
import { useDatabase } from '@/data/use-database';
import { useSocket } from '@/line/socket-provider';
import { isPushAvailable } from '@/platform/basics/features';
import { log } from '@/platform/basics/log';
import { pushMessages } from '@/platform/system/push-messages';

/** Under what this phone gets the signed-in person's pushes, once the server has been told of it. */
export function useFCMToken(): string | undefined {
  const userId = useGlobalState().userData._id;
  const { mutateAsync: updateServer } = useUpdateUserFcmToken();
  const [current, setCurrent] = useState<string>();
  useEffect(() => {
    if (!isPushAvailable() || !userId) return;
    const take = async (token: string) => {
      await keepPushToken(userId, token, updateServer);
      setCurrent(token);
    };
    const failed = (failure: unknown) => log.error('[useFcmToken] Error in validateFCMToken:', failure);
    fetchPushToken().then(take).catch(failed);
    return pushMessages.onToken((token) => void take(token).catch(failed));
  }, [userId, updateServer]);
  return current;
}

/** Sees to it that the signed-in person's pushes come to this phone, and that signing out ends them. */
export function useFCMTokenManagement() {
  const { userData, setFcmToken, setFirebaseAuthenticationToken } = useGlobalState();
  const { devicesRepo } = useDatabase();
  const { isConnected } = useSocket();
  const token = useFCMToken();
  const userId = userData._id;
  useEffect(() => {
    if (!token) return;
    setFcmToken(token);
    setFirebaseAuthenticationToken(token);
  }, [token, setFcmToken, setFirebaseAuthenticationToken]);

  // After each connection: the device of somebody who has just signed in gets its row with the first.
  useEffect(() => {
    if (!pushMessages.hasOneToken || !isConnected || !userId || !token || !devicesRepo) return;
    nameTokenInRow(devicesRepo, userId, token, 'android').then(
      (isNamed) => isNamed || log.warn('[useFcmToken] Device record not found!'),
      (failure) => log.error('[useFcmToken] Failed to save FCM token to device:', failure),
    );
  }, [isConnected, userId, token, devicesRepo]);
}
