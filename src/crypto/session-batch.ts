/*
 * Holds sessions and identities in memory between the protocol and the database while one
 * transaction runs. The stores that `storeFor` hands out share both maps, so what one of them
 * saves is found by the next load. A new identity goes to the database at once, a changed session
 * waits for `write`, and used prekeys are merely listed for whoever runs the transaction. Without
 * a call of `write` at the end the changed sessions are lost.
 */
import { inArray } from 'drizzle-orm';
import type { Queries } from '@/data/power-sync-manager';
import { signalTrustState as trust } from '@/data/schema/keys';
import type { Bytes } from '@/platform/crypto.types';
import { once } from '@/platform/once';
import { type Device, protocolAddress } from './device-address';
import { isTrusted, type KnownIdentity, mayStillWrite, SignalIdentityKeyStore } from './identity-key-store';
import { createProtocolStore } from './protocol-store';
import { type SessionAddress, SignalSessionStore } from './session-store';
import type { ProtocolStore } from './signal/store';

type Kept = SessionAddress & { id?: string; session: unknown };

/**
 * The protocol's storage within one transaction. However many devices a text is encrypted for, their sessions and identities are read
 * in one statement each and the sessions written in one: a statement costs a hundred times what encrypting does.
 */
export class SessionBatch {
  private readonly sessionStore: SignalSessionStore;
  private readonly identityStore: SignalIdentityKeyStore;
  private readonly userIds: string[];
  private readonly changed = new Map<string, Kept>();
  readonly usedPreKeys: number[] = [];

  constructor(
    private readonly tx: Queries,
    devices: Device[],
  ) {
    this.sessionStore = new SignalSessionStore(tx);
    this.identityStore = new SignalIdentityKeyStore(tx);
    this.userIds = [...new Set(devices.map(({ userId }) => userId))];
  }

  private readonly ownIdentityKey = once(() => this.identityStore.getIdentityKey());

  private readonly sessions = once(async () => {
    const found = new Map<string, Kept>();
    for (const row of await this.sessionStore.loadSessionsWith(this.userIds)) {
      const address = `${row.userId}.${row.deviceId}`;
      if (!found.has(address)) found.set(address, row);
    }
    return found;
  });

  private readonly identities = once(async () => {
    const { userId, deviceId, trustLevel, identityKeyFingerprint: fingerprint } = trust;
    const rows = await this.tx.select({ userId, deviceId, trustLevel, fingerprint }).from(trust).where(inArray(userId, this.userIds));
    // Reversed, because a later entry replaces an earlier one in a Map: of two rows for one
    // address the first counts, as it does with the sessions.
    return new Map<string, KnownIdentity>(rows.reverse().map((row) => [`${row.userId}.${row.deviceId}`, row]));
  });

  storeFor(device: Device): ProtocolStore {
    const { name: userId, deviceNumber } = protocolAddress(device);
    const deviceId = String(deviceNumber);
    const store = createProtocolStore(this.tx, deviceId);
    return {
      ...store,
      getIdentityKey: this.ownIdentityKey,
      isTrustedIdentity: async (address: string, key: Bytes) => {
        return isTrusted((await this.identities()).get(address), this.identityStore.computeFingerprint(key));
      },
      mayStillWrite: async (address: string, key: Bytes) => {
        return mayStillWrite((await this.identities()).get(address), this.identityStore.computeFingerprint(key));
      },
      saveIdentity: async (address: string, key: Bytes) => {
        // The map changes after the database write, so a failed write leaves it as it was. The
        // same fingerprint keeps its entry, and with it a 'verified' level; another one starts as
        // 'unverified'.
        const identities = await this.identities();
        const fingerprint = this.identityStore.computeFingerprint(key);
        const changed = await store.saveIdentity(address, key);
        if (identities.get(address)?.fingerprint !== fingerprint) identities.set(address, { trustLevel: 'unverified', fingerprint });
        return changed;
      },
      // Gives undefined without a session. The reads started alongside aren't awaited, and
      // `allSettled` keeps a failure among them from becoming an unhandled rejection.
      loadSession: async (address: string) => {
        // Nearly every message needs these as well. Asked for together, they cost one trip to the database.
        void Promise.allSettled([this.ownIdentityKey(), this.identities()]);
        return (await this.sessions()).get(address)?.session;
      },
      storeSession: async (address: string, session: string) => {
        const sessions = await this.sessions();
        // The stored row's id is carried along, through a second change in the same batch too; a
        // new session has none. `changed` keeps the last state for an address, so ten messages to
        // one device make one row.
        const next = { userId, deviceId, id: sessions.get(address)?.id, session };
        sessions.set(address, next);
        this.changed.set(address, next);
      },
      removePreKey: async (keyId: number) => void this.usedPreKeys.push(keyId),
    };
  }

  async write() {
    if (this.changed.size > 0) await this.sessionStore.storeSessions([...this.changed.values()]);
  }
}
