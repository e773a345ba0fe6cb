import { apiClient } from '@/api/requests/api-client';
import { apiUrl } from '@/platform/basics/settings';

/** Keys and signatures travel as base64: public keys with their type byte, 33 bytes in all. */
export type PublishedPreKey = { id: number; publicKey: string };
export type PublishedSignedPreKey = PublishedPreKey & { signature: string };

/** What someone needs to open a session with one device. The server gives each one-time prekey out once. */
export type PreKeyBundle = {
  registrationId: number;
  identityKey: string;
  signedPrekey: PublishedSignedPreKey;
  oneTimePrekey?: PublishedPreKey;
};

export type UserDevice = { deviceId: string; [further: string]: unknown };

export type DeviceKeyRegistration = {
  registrationId: number;
  deviceId: string;
  identityKey: string;
  signedPrekey: PublishedSignedPreKey;
  prekeys: PublishedPreKey[];
};

const notFound = (failure: unknown) => (failure as { response?: { status?: number } } | null)?.response?.status === 404;

export async function fetchPreKeyBundle(userId: string, deviceId: string): Promise<PreKeyBundle | undefined> {
  try {
    const { data } = await apiClient.get<PreKeyBundle>(
      `${apiUrl()}/keys/bundle/${encodeURIComponent(userId)}/${encodeURIComponent(deviceId)}`,
    );
    return data;
  } catch (failure) {
    if (notFound(failure)) return undefined;
    throw failure;
  }
}

export async function fetchUserDevices(userId: string): Promise<UserDevice[]> {
  try {
    const { data } = await apiClient.get<{ devices?: UserDevice[] | null } | string>(
      `${apiUrl()}/users/${encodeURIComponent(userId)}/devices`,
    );
    // Some networks answer every request with a page of their own: that says nothing about the user.
    if (!data || typeof data === 'string') throw new Error('The server did not say which devices there are');
    return data.devices ?? [];
  } catch (failure) {
    if (notFound(failure)) return [];
    throw failure;
  }
}

/** @public */
export async function fetchPreKeyBundles(recipients: unknown): Promise<unknown> {
  const { data } = await apiClient.post<{ data: unknown }>(`${apiUrl()}/keys/batch`, { recipients });
  return data.data;
}

export async function registerDeviceKeys(registration: DeviceKeyRegistration) {
  await apiClient.post(`${apiUrl()}/keys/register`, registration);
}

export async function publishPreKeys(prekeys: PublishedPreKey[]) {
  await apiClient.post(`${apiUrl()}/keys/prekeys/replenish`, { prekeys });
}

export async function updateSignedPreKey({ id, publicKey, signature }: PublishedSignedPreKey) {
  await apiClient.post(`${apiUrl()}/keys/signed-prekey`, { id, publicKey, signature });
}

export type DeviceStatus = {
  registered: boolean;
  identityKeyMatches: boolean;
  /** how many one-time prekeys the server can still give out, if it says so */
  availablePrekeys?: number;
};

/** Never fails: a device whose status can't be had counts as unknown to the server and is registered again. */
export async function getDeviceStatus(deviceId: string, identityKey?: string): Promise<DeviceStatus> {
  try {
    const params = identityKey ? { deviceId, identityKey } : { deviceId };
    const { data } = await apiClient.get<DeviceStatus>(`${apiUrl()}/keys/status`, { params });
    const { registered, identityKeyMatches, availablePrekeys } = data;
    return { registered, identityKeyMatches, availablePrekeys };
  } catch {
    return { registered: false, identityKeyMatches: false };
  }
}
