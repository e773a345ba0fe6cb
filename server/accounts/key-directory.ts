import { randomUUID } from 'node:crypto';
import type { Store } from '../store/store';
import { now } from './sessions';

export type PublicKey = { id: number; publicKey: string };
export type SignedKey = PublicKey & { signature: string };
export type DeviceKeys = { registrationId: number; identityKey: string; signedPrekey: SignedKey; prekeys: PublicKey[] };
export type Bundle = { registrationId: number; identityKey: string; signedPrekey: SignedKey; oneTimePrekey?: PublicKey };

type Identity = { id: string; registration_id: number; identity_key_public: string };

/** What somebody else gets of one device. Everybody needs one for each device of theirs, and again when a session is lost. */
const PREKEYS_PER_HOUR = 10;

/** The public keys of every device, from which others start a session with it. */
export class KeyDirectory {
  constructor(private readonly store: Store) {}

  identity(userId: string, deviceId: string) {
    return this.store.get<Identity>('SELECT * FROM signal_device_keys WHERE user_id = ? AND device_id = ?', userId, deviceId);
  }

  /** Written anew each time, changed or not, so that the others' safety numbers never rest on a former key. */
  register(userId: string, deviceId: string, keys: DeviceKeys) {
    this.store.atomically(() => {
      const known = this.identity(userId, deviceId);
      const row = { registration_id: keys.registrationId, identity_key_public: keys.identityKey, is_active: 1, updated_at: now() };
      if (known) this.store.update('signal_device_keys', known.id, row);
      else this.store.insert('signal_device_keys', { id: randomUUID(), user_id: userId, device_id: deviceId, created_at: now(), ...row });
      this.setSignedPrekey(userId, deviceId, keys.signedPrekey);
      // The list is complete: what it no longer names is lost to the device.
      this.store.run(
        `DELETE FROM one_time_prekeys WHERE user_id = ? AND device_id = ? AND given_to IS NULL
         AND public_key NOT IN (SELECT value FROM json_each(?))`,
        userId,
        deviceId,
        JSON.stringify(keys.prekeys.map((prekey) => prekey.publicKey)),
      );
      this.addPrekeys(userId, deviceId, keys.prekeys);
    });
  }

  /** Devices repeat every prekey that they haven't seen used, those handed out meanwhile included: these stay handed out. */
  addPrekeys(userId: string, deviceId: string, prekeys: PublicKey[]) {
    this.store.atomically(() => {
      for (const { id, publicKey } of prekeys)
        this.store.run(
          'INSERT INTO one_time_prekeys (user_id, device_id, public_key, prekey_id) VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING',
          userId,
          deviceId,
          publicKey,
          id,
        );
    });
  }

  /** How many more bundles can come with a one-time prekey. */
  availablePrekeys(userId: string, deviceId: string): number {
    const sql = 'SELECT count(*) AS count FROM one_time_prekeys WHERE user_id = ? AND device_id = ? AND given_to IS NULL';
    return this.store.get<{ count: number }>(sql, userId, deviceId)?.count ?? 0;
  }

  setSignedPrekey(userId: string, deviceId: string, prekey: SignedKey) {
    this.store.run(
      `INSERT INTO signal_signed_prekeys (id, user_id, device_id, prekey_id, public_key, signature, created_at, updated_at)
       VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?7) ON CONFLICT (user_id, device_id) DO UPDATE
       SET prekey_id = excluded.prekey_id, public_key = excluded.public_key, signature = excluded.signature, updated_at = excluded.updated_at`,
      randomUUID(),
      userId,
      deviceId,
      prekey.id,
      prekey.publicKey,
      prekey.signature,
      now(),
    );
  }

  devices(userId: string) {
    return this.store.all<{ deviceId: string }>(
      'SELECT device_id AS deviceId FROM signal_device_keys WHERE user_id = ? ORDER BY created_at, id',
      userId,
    );
  }

  /** Without prekeys left a bundle comes without one, and so it does for somebody who has had many lately: they belong to all. */
  bundle(userId: string, deviceId: string, askerId: string): Bundle | undefined {
    const identity = this.identity(userId, deviceId);
    const signedPrekey = this.store.get<SignedKey>(
      'SELECT prekey_id AS id, public_key AS publicKey, signature FROM signal_signed_prekeys WHERE user_id = ? AND device_id = ?',
      userId,
      deviceId,
    );
    if (!identity || !signedPrekey) return undefined;
    const oneTimePrekey = this.store.get<PublicKey>(
      `UPDATE one_time_prekeys SET given_to = ?3, given_at = ?4 WHERE user_id = ?1 AND device_id = ?2 AND public_key = (
         SELECT public_key FROM one_time_prekeys WHERE user_id = ?1 AND device_id = ?2 AND given_to IS NULL ORDER BY prekey_id LIMIT 1)
       AND (?3 = ?1 OR ?6 > (SELECT count(*) FROM one_time_prekeys WHERE user_id = ?1 AND device_id = ?2 AND given_to = ?3 AND given_at > ?5))
       RETURNING prekey_id AS id, public_key AS publicKey`,
      userId,
      deviceId,
      askerId,
      now(),
      new Date(Date.now() - 3_600_000).toISOString(),
      PREKEYS_PER_HOUR,
    );
    return {
      registrationId: identity.registration_id,
      identityKey: identity.identity_key_public,
      signedPrekey,
      ...(oneTimePrekey && { oneTimePrekey }),
    };
  }
}
