import { useEffect } from 'react';
import { fetchPushToken, keepPushToken } from '@/api/requests/push-token';
import { useGlobalState } from '@/api/session/global-state';
import { useDatabase } from '@/data/use-database';
import { log } from '@/platform/basics/log';
import { pushMessages } from '@/platform/system/push-messages';

/** Sees to it that the signed-in person's pushes come to this phone. */
export function usePushToken() {
  const { userData, setFcmToken, setFirebaseAuthenticationToken } = useGlobalState();
  const { devicesRepo } = useDatabase();
  const userId = userData._id;
  useEffect(() => {
    if (!pushMessages.isAvailable() || !userId || !devicesRepo) return;
    const take = async (token: string) => {
      await keepPushToken(userId, token, devicesRepo);
      setFcmToken(token);
      setFirebaseAuthenticationToken(token);
    };
    const failed = (failure: unknown) => log.error('[useFcmToken] Error in validateFCMToken:', failure);
    fetchPushToken().then(take).catch(failed);
    return pushMessages.onToken((token) => void take(token).catch(failed));
  }, [userId, devicesRepo, setFcmToken, setFirebaseAuthenticationToken]);
}
