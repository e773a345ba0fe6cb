import { useMutation } from '@tanstack/react-query';
import type { DeviceRepository } from '@/data/people/device-repository';
import { wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { settings } from '@/platform/basics/settings';
import { keyValue } from '@/platform/storage/key-value';
import { pushMessages } from '@/platform/system/push-messages';
import { getDeviceId } from '../session/device-id';
import { apiClient } from './api-client';

const KEY = 'fcmToken';
const MUTATION = 'mutation updateUserFcmToken($input: UpdateFcmToken!) { updateUserFcmToken(input: $input) }';

/** The service may need a moment after the app's start. */
export async function fetchPushToken(): Promise<string> {
  for (let attempt = 1; attempt <= pushMessages.tokenTries; attempt++) {
    const token = await pushMessages.token().catch((failure) => {
      log.warn(`[useFcmToken] getToken attempt ${attempt}/${pushMessages.tokenTries} failed:`, failure);
      return '';
    });
    if (token) return token;
    if (attempt < pushMessages.tokenTries) await wait(500 * attempt);
  }
  throw new Error('Unable to fetch FCM token after retries');
}

/** Where the person's pushes go now, and where they no longer do. An empty text stands for none. */
type TokenChange = { userID: string; insertFcmToken: string; removeFcmToken: string };

export async function updateUserFcmToken(input: TokenChange) {
  const { data } = await apiClient.post(settings.graphqlUrl, { query: MUTATION, variables: { input } });
  if (data.errors?.length) throw new Error(data.errors[0].message);
}

// Offline it fails at once: the next start tells the server anew.
export const useUpdateUserFcmToken = () => useMutation({ networkMode: 'always', mutationFn: updateUserFcmToken });

/** Keeps the token, and has the server told of it. */
export async function keepPushToken(userID: string, token: string, updateServer: (change: TokenChange) => Promise<unknown>) {
  const known = await keyValue.read(KEY);
  await keyValue.write(KEY, token);
  try {
    await updateServer({ userID, insertFcmToken: token, removeFcmToken: known && known !== token ? known : '' });
  } catch (failure) {
    log.error('[useFcmToken] Error updating FCM token on server:', failure);
  }
}

/** By the device's own row the server knows whom to ring. False while there is none: each connection sees to it that there is one. */
export async function nameTokenInRow(
  devices: Pick<DeviceRepository, 'getDeviceByDeviceId' | 'updateVoipToken'>,
  userId: string,
  token: string,
  platform: 'ios' | 'android',
): Promise<boolean> {
  const row = await devices.getDeviceByDeviceId(userId, await getDeviceId());
  if (row && row.voipToken !== token) await devices.updateVoipToken(row.id, token, platform);
  return Boolean(row);
}
