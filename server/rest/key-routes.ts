import type { KeyDirectory, PublicKey, SignedKey } from '../accounts/key-directory';
import type { Store } from '../store/store';
import { type Route, route } from './http';
import { isRecord, requiredText } from './input';
import { badRequest, forbidden, notFound } from './refusal';

function number(value: unknown, name: string): number {
  if (!Number.isSafeInteger(value) || (value as number) < 0) throw badRequest(`"${name}" is no number.`);
  return value as number;
}

function publicKey(value: unknown): PublicKey {
  if (!isRecord(value)) throw badRequest('A key is missing.');
  return { id: number(value.id, 'id'), publicKey: requiredText(value, 'publicKey') };
}

const publicKeys = (value: unknown): PublicKey[] => (Array.isArray(value) ? value.map(publicKey) : []);

const signedKey = (value: unknown): SignedKey => ({
  ...publicKey(value),
  signature: requiredText(value as Record<string, unknown>, 'signature'),
});

export function keyRoutes(store: Store, directory: KeyDirectory): Route[] {
  return [
    route('POST', '/api/keys/register', ({ body, caller }) => {
      if (requiredText(body, 'deviceId') !== caller.deviceId) throw forbidden('A device registers its own keys only.');
      directory.register(caller.userId, caller.deviceId, {
        registrationId: number(body.registrationId, 'registrationId'),
        identityKey: requiredText(body, 'identityKey'),
        signedPrekey: signedKey(body.signedPrekey),
        prekeys: publicKeys(body.prekeys),
      });
      return { success: true };
    }),
    route('POST', '/api/keys/prekeys/replenish', ({ body, caller }) => {
      directory.addPrekeys(caller.userId, caller.deviceId, publicKeys(body.prekeys));
      return { success: true };
    }),
    route('POST', '/api/keys/signed-prekey', ({ body, caller }) => {
      if (!directory.identity(caller.userId, caller.deviceId)) throw notFound('Device');
      directory.setSignedPrekey(caller.userId, caller.deviceId, signedKey(body));
      return { success: true };
    }),
    route('GET', '/api/keys/status', ({ query, caller }) => {
      const deviceId = query.get('deviceId') ?? caller.deviceId;
      const identity = directory.identity(caller.userId, deviceId);
      return {
        registered: Boolean(identity),
        identityKeyMatches: identity?.identity_key_public === query.get('identityKey'),
        availablePrekeys: directory.availablePrekeys(caller.userId, deviceId),
      };
    }),
    route('GET', '/api/keys/bundle/:userId/:deviceId', ({ params, caller }) => {
      const bundle = directory.bundle(params.userId as string, params.deviceId as string, caller.userId);
      if (!bundle) throw notFound('Device');
      return bundle;
    }),
    route('POST', '/api/keys/batch', ({ body, caller }) => {
      const recipients = (Array.isArray(body.recipients) ? body.recipients : []).filter(isRecord);
      return {
        data: recipients.flatMap((recipient) => {
          const [userId, deviceId] = [requiredText(recipient, 'userId'), requiredText(recipient, 'deviceId')];
          const bundle = directory.bundle(userId, deviceId, caller.userId);
          return bundle ? [{ userId, deviceId, ...bundle }] : [];
        }),
      };
    }),
    route('GET', '/api/users/:id/devices', ({ params }) => {
      if (!store.get('SELECT 1 FROM users WHERE id = ?', params.id as string)) throw notFound('Person');
      return { devices: directory.devices(params.id as string) };
    }),
  ];
}
