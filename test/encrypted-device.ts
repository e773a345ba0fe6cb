/*
 * Adds message encryption to a signed-in device: its keys are generated and registered before the
 * device is handed out. `write` and `read` then go through one encryption service on the device's
 * own database, each inside `on`.
 */
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { registerKeys } from '@/crypto/keys/register-keys';
import { EncryptionService, type RecipientCiphertext } from '@/crypto/sessions/encryption-service';
import type { RunningServer } from '../server/start';
import { signedInDevice } from './signed-in-device';

/** A signed-in device that others can write to. */
export async function encryptedDevice(server: RunningServer, email: string, deviceId: string) {
  const device = await signedInDevice(server, email, deviceId);
  const { userId, db, on } = device;
  const service = new EncryptionService(db, userId, deviceId);
  const keys = new KeyGenerationService(db);
  // Registration comes second because it takes the keys from the service that has just generated
  // them.
  await on(async () => {
    await keys.generateInitialKeys();
    await registerKeys(keys, deviceId);
  });
  return {
    ...device,
    service,
    keys,
    // Without an `id` the text is its own, so the same text sent twice needs two ids to be told
    // apart.
    write: (text: string, to: string, id = text) =>
      on(() => service.encryptMessage({ type: 'text', content: text }, to, 'conversation', id)),
    read: (entry: RecipientCiphertext, sender: { userId: string; deviceId: string }) =>
      on(() => service.decryptMessage(entry, sender.userId, sender.deviceId)).then(({ plaintext }) => plaintext),
  };
}

export type EncryptedDevice = Awaited<ReturnType<typeof encryptedDevice>>;
