import type { KeyGenerationService } from './key-generation';
import { registerDeviceKeys } from './key-server';
import type { PublicPreKey } from './prekey-store';

/** A key as the server takes it. */
export const published = ({ keyId: id, publicKey }: PublicPreKey) => ({ id, publicKey });

/** Tells the key server all that others need to write to this device. */
export async function registerKeys(generation: KeyGenerationService, deviceId: string) {
  const { registrationId, identityKey, signedPreKey, preKeys } = await generation.getPreKeyBundle(deviceId);
  const signedPrekey = { ...published(signedPreKey), signature: signedPreKey.signature };
  await registerDeviceKeys({ registrationId, deviceId, identityKey, signedPrekey, prekeys: preKeys.map(published) });
  await generation.markPreKeysUploaded(preKeys.map(({ keyId }) => keyId));
}
