import type { Queries } from '@/data/database';
import { once } from '@/platform/basics/once';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { isClosed, isTrusted, mayStillWrite, SignalIdentityKeyStore } from '../keys/identity-key-store';
import type { ProtocolStore } from '../signal/store';
import { type Device, protocolAddress } from './device-address';
import { createProtocolStore } from './protocol-store';
import { type SessionAddress, SignalSessionStore } from './session-store';
import { Withheld } from './withheld';

/** The protocol's store, with the checks that can withhold a message from the device. */
export type PairwiseStore = ProtocolStore & {
  /** Fails while the writer has to agree to the device's identity. */
  requireAgreement(): Promise<void>;
  /** Fails for a message that was read before the device's identity came. */
  requireUnread(messageId: string, leftAt?: number): Promise<void>;
  /** Fails for whoever isn't among them, unless the person has agreed to the device, or could still. */
  requireReader(readers: string[], ownId?: string): Promise<void>;
  noteWritten(messageId: string): Promise<void>;
  /** the fingerprint of the identity that has written what was opened last */
  writer(): string;
};

type Kept = SessionAddress & { id?: string; session: unknown };

/**
 * The protocol's storage within one transaction. However many devices a text is encrypted for, their sessions and identities are read
 * in one statement each and the sessions written in one: a statement costs a hundred times what encrypting does.
 */
export class SessionBatch {
  private readonly sessionStore: SignalSessionStore;
  private readonly identityStore: SignalIdentityKeyStore;
  private readonly userIds: string[];
  private readonly stores = new Map<string, PairwiseStore>();
  private readonly changed = new Map<string, Kept>();
  /** the devices that got a message after they had answered, by the rows of their identities */
  private readonly written = new Map<string, string[]>();
  private readonly answered: string[] = [];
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
  private readonly ownRegistrationId = once(() => this.identityStore.getLocalRegistrationId());

  private readonly sessions = once(async () => {
    const found = new Map<string, Kept>();
    for (const row of await this.sessionStore.loadSessionsWith(this.userIds)) {
      const address = `${row.userId}.${row.deviceId}`;
      if (!found.has(address)) found.set(address, row);
    }
    return found;
  });

  private readonly identities = once(async () => {
    const known = await this.identityStore.getKnownIdentities(this.userIds);
    return new Map(known.map((identity) => [`${identity.userId}.${identity.deviceId}`, identity]));
  });

  storeFor(device: Device): PairwiseStore {
    const name = protocolAddress(device).toString();
    const known = this.stores.get(name) ?? this.makeStore(device);
    this.stores.set(name, known);
    return known;
  }

  private makeStore(device: Device): PairwiseStore {
    const { name: userId, deviceNumber } = protocolAddress(device);
    const deviceId = String(deviceNumber);
    const store = createProtocolStore(this.tx, deviceId);
    let writer = '';
    return {
      ...store,
      getIdentityKey: this.ownIdentityKey,
      getLocalRegistrationId: this.ownRegistrationId,
      isTrustedIdentity: async (address: string, key: Bytes) => {
        return isTrusted((await this.identities()).get(address), this.identityStore.computeFingerprint(key));
      },
      writer: () => writer,
      // The protocol asks one of these two about the writer of each message that it has opened.
      mayStillWrite: async (address: string, key: Bytes) => {
        writer = this.identityStore.computeFingerprint(key);
        return mayStillWrite((await this.identities()).get(address), writer);
      },
      saveIdentity: async (address: string, key: Bytes) => {
        const identities = await this.identities();
        writer = this.identityStore.computeFingerprint(key);
        if (identities.get(address)?.fingerprint === writer) return false;
        const changed = await store.saveIdentity(address, key);
        for (const identity of await this.identityStore.getKnownIdentities([userId]))
          identities.set(`${userId}.${identity.deviceId}`, identity);
        return changed;
      },
      loadSession: async (address: string) => {
        // Nearly every message needs these as well. Asked for together, they cost one trip to the database.
        void Promise.allSettled([this.ownIdentityKey(), this.identities()]);
        return (await this.sessions()).get(address)?.session;
      },
      storeSession: async (address: string, session: string, isAnswer = false) => {
        const known = isAnswer ? (await this.identities()).get(address) : undefined;
        if (known?.unansweredFrom) {
          known.unansweredFrom = null;
          this.answered.push(known.id);
        }
        const sessions = await this.sessions();
        const next = { userId, deviceId, id: sessions.get(address)?.id, session };
        sessions.set(address, next);
        this.changed.set(address, next);
      },
      removePreKey: async (keyId: number) => void this.usedPreKeys.push(keyId),
      requireAgreement: async () => {
        if ((await this.identities()).get(`${userId}.${deviceId}`)?.needsAgreement) throw new Withheld('not-agreed', userId);
      },
      requireUnread: async (messageId: string, leftAt?: number) => {
        const known = (await this.identities()).get(`${userId}.${deviceId}`);
        if (known && isClosed(known, messageId, leftAt)) throw new Withheld('read-before', userId);
      },
      requireReader: async (readers: string[], ownId?: string) => {
        const { fingerprint = '', trustLevel } = (await this.identities()).get(`${userId}.${deviceId}`) ?? {};
        if (trustLevel === 'verified' || readers.includes(fingerprint)) return;
        throw new Withheld(userId === ownId ? 'not-agreed' : 'not-meant', userId);
      },
      noteWritten: async (messageId: string) => {
        const known = (await this.identities()).get(`${userId}.${deviceId}`);
        if (!known || known.unansweredFrom) return;
        known.unansweredFrom = messageId;
        this.written.set(messageId, [...(this.written.get(messageId) ?? []), known.id]);
      },
    };
  }

  async write() {
    const storing = this.changed.size > 0 ? [this.sessionStore.storeSessions([...this.changed.values()])] : [];
    for (const [messageId, ids] of this.written) storing.push(this.identityStore.noteWritten(ids, messageId));
    storing.push(this.identityStore.noteAnswered(this.answered));
    await Promise.all(storing);
  }
}
