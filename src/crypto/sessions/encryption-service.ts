import { and, eq, ne } from 'drizzle-orm';
import { isUnanswered } from '@/api/requests/unanswered';
import type { Database } from '@/data/database';
import { signalDeviceKeys as deviceKeys, signalIdentity } from '@/data/schema/keys';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { singleFlight } from '@/platform/basics/single-flight';
import { fromBase64 } from '@/platform/crypto/base64';
import { primitives } from '@/platform/crypto/crypto';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { SIGNAL_MESSAGE_TYPE } from '../constants';
import { E2EError } from '../e2e-error';
import { DeviceLists } from '../keys/device-lists';
import { SignalIdentityKeyStore } from '../keys/identity-key-store';
import { keepTrust } from '../keys/kept-trust';
import { fetchUserDevices } from '../keys/key-server';
import { TrustedIdentities } from '../keys/trusted-identities';
import { RowCipher } from '../row-cipher';
import { hkdf } from '../signal/hkdf';
import { ProtocolError } from '../signal/protocol-error';
import type { Message } from '../signal/session-cipher';
import { decryptFromNewIdentity, decryptOrStartAfresh } from './decrypt-again';
import { type Device, normalizeDeviceId } from './device-address';
import { encryptForDevices, encryptIfAllKnown, encryptOnNewSession, type Text } from './encrypt-for-devices';
import type { Keep } from './open-together';
import type { DeviceNumber, SafetyNumber } from './safety-number';
import { SessionBuilderService } from './session-builder';
import { changeSessions, isProtocolFailure } from './session-changes';
import { Withheld } from './withheld';

export type PairwiseMessageType = 'whisper' | 'prekey';
/** One device's entry of a direct message. The ciphertext is binary text. */
export type RecipientCiphertext = Device & { ciphertext: string; messageType: PairwiseMessageType };
/** What is encrypted: a JSON object that names its type and holds its text. */
export type Payload = { type: string; content?: unknown };

type Written = { payload: Payload; messageId: string };

export type EncryptedMessage = {
  messageId: string;
  conversationId: string;
  senderId: string;
  senderDeviceId: string;
  timestamp: number;
  encryptionVersion: 1;
  type: string;
  recipients: RecipientCiphertext[];
};

export type DecryptedMessage<P extends Payload = Payload> = {
  plaintext: P['content'];
  senderUserId: string;
  senderDeviceId: string;
  timestamp: number;
  type: string;
  payload: P;
  /** the fingerprint of the identity that has written it */
  identity: string;
};

/** so long others may take somebody for keyless who has just got keys */
const SEEN_LATE_MS = 600_000;
/** so long after the first sign-in everything from before it has come */
const FIRST_DAY_MS = 86_400_000;

const OWN_TEXTS = new TextEncoder().encode('MivraOwnTexts');

/** The cipher of direct messages: one entry for each device of the recipient, and for the sender's own others. */
export class EncryptionService {
  private readonly sessions: SessionBuilderService;
  private readonly identities: SignalIdentityKeyStore;
  readonly trusted: TrustedIdentities;
  private hasOwnKeys = false;

  constructor(
    private readonly db: Database,
    private readonly currentUserId: string,
    private readonly currentDeviceId: string,
  ) {
    this.sessions = new SessionBuilderService(db);
    this.identities = new SignalIdentityKeyStore(db);
    this.trusted = new TrustedIdentities(this.identities, currentUserId);
  }

  /** Fails while this device has no keys. It comes first, or others would give out theirs in vain. */
  async requireOwnKeys() {
    if (this.hasOwnKeys) return;
    await this.identities.getIdentityKey();
    await this.identities.getIdentityKeyPair();
    this.hasOwnKeys = true;
  }

  /** Seals what only the person is to read again, on any phone that their identity comes back to. */
  async ownCipher(): Promise<RowCipher> {
    const { privKey } = await this.identities.getIdentityKeyPair();
    return new RowCipher(hkdf(primitives, new Uint8Array(32), privKey, OWN_TEXTS, 32));
  }

  async encryptMessage(payload: Payload, recipientUserId: string, conversationId: string, messageId: string): Promise<EncryptedMessage> {
    const [message] = await this.encryptMessages([{ payload, messageId }], recipientUserId, conversationId);
    return message as EncryptedMessage;
  }

  /** Several messages in the order in which they will leave. Together they take one transaction, which costs more than the encryption. */
  async encryptMessages(written: Written[], recipientUserId: string, conversationId: string): Promise<EncryptedMessage[]> {
    const texts = written.map(({ payload, messageId }) => {
      const options = { clearPendingPreKey: true, messageId, writerId: this.currentUserId };
      return { plaintext: this.serializePlaintext(payload), options };
    });
    const { devices, results } =
      (await this.encryptOnKnownSessions(texts, recipientUserId)) ?? (await this.encryptOnEnsuredSessions(texts, recipientUserId));
    return written.map((message, at) => this.sealed(message, devices, results[at] as (Message | Error)[], recipientUserId, conversationId));
  }

  private sealed(
    { payload, messageId }: Written,
    devices: Device[],
    results: (Message | Error)[],
    recipientUserId: string,
    conversationId: string,
  ): EncryptedMessage {
    const recipients = devices.map((device, at) => entryOrFailure(device, results[at] as Message | Error));
    // A message that only the sender's own devices could read has not been sent.
    if (!recipients.some((entry) => entry?.userId === recipientUserId)) {
      // Without an answer from the server it may well succeed later, and callers must be able to tell.
      const unanswered = results.find((result) => result instanceof Error && isUnanswered(result)) as Error | undefined;
      throw new E2EError('Failed to encrypt for any recipient device', 'ENCRYPTION_FAILED', unanswered);
    }
    const readable = recipients.filter((entry) => entry !== undefined);
    return this.envelope(payload, conversationId, messageId, readable);
  }

  /** The short way of nearly all messages. Nothing when somebody has a device without a session. */
  private async encryptOnKnownSessions(texts: Text[], recipientUserId: string) {
    const [theirs, own] = await Promise.all([
      this.sessions.getCachedDevices(recipientUserId),
      this.sessions.getCachedDevices(this.currentUserId).catch(() => []),
    ]);
    const devices = [
      ...theirs.map(({ deviceId }) => ({ userId: recipientUserId, deviceId })),
      ...own.filter(({ deviceId }) => deviceId !== this.currentDeviceId).map(({ deviceId }) => ({ userId: this.currentUserId, deviceId })),
    ];
    const results = theirs.length > 0 ? await encryptIfAllKnown(this.db, devices, texts) : undefined;
    return results && { devices, results };
  }

  private async encryptOnEnsuredSessions(texts: Text[], recipientUserId: string) {
    const [theirs, own] = await Promise.all([
      this.sessions.ensureSessionsWithUser(recipientUserId),
      this.sessions.getOwnOtherDeviceSessions(this.currentDeviceId, this.currentUserId).catch(() => []),
    ]);
    const devices = [...theirs, ...own];
    const results: (Message | Error)[][] = [];
    for (const { plaintext, options } of texts) results.push(await encryptForDevices(this.db, devices, plaintext, options));
    return { devices, results };
  }

  /** Answers nothing when it fails, unless the failure is to be passed on. */
  async encryptForSession(plaintext: Uint8Array, userId: string, deviceId: string, rethrow = false) {
    const device = { userId, deviceId };
    const [result] = (await encryptForDevices(this.db, [device], plaintext)) as [Message | Error];
    const entry = entryOrFailure(device, result);
    if (!entry && rethrow) throw result;
    return entry;
  }

  /** Redelivers one message to one device. Fails with `Withheld` when that would give it to somebody who may not be its reader. */
  async encryptMessageForDevice(
    payload: Payload,
    userId: string,
    deviceId: string,
    conversationId: string,
    messageId: string,
    {
      forceSessionRebuild = false,
      writtenAs = messageId,
      ...options
    }: { forceSessionRebuild?: boolean; writtenAs?: string; name?: string; leftAt?: number; readers?: string[] } = {},
  ): Promise<EncryptedMessage> {
    const plaintext = this.serializePlaintext(payload);
    const device = { userId, deviceId };
    const entry = forceSessionRebuild
      ? entryFor(
          device,
          await encryptOnNewSession(this.db, device, plaintext, {
            messageId: writtenAs,
            name: messageId,
            writerId: this.currentUserId,
            ...options,
            isAgain: true,
          }),
        )
      : await this.encryptForSession(plaintext, userId, deviceId, true);
    return this.envelope(payload, conversationId, messageId, entry ? [entry] : []);
  }

  private envelope(payload: Payload, conversationId: string, messageId: string, recipients: RecipientCiphertext[]): EncryptedMessage {
    return {
      messageId,
      conversationId,
      senderId: this.currentUserId,
      senderDeviceId: this.currentDeviceId,
      timestamp: clock.now(),
      encryptionVersion: 1,
      type: payload.type,
      recipients,
    };
  }

  async decryptMessage<P extends Payload = Payload>(
    { ciphertext, messageType }: Pick<RecipientCiphertext, 'ciphertext'> & { messageType: string },
    senderUserId: string,
    senderDeviceId: string,
    { recover = true, keep }: { recover?: boolean; keep?: Keep<P> } = {},
  ): Promise<DecryptedMessage<P>> {
    const sender = { userId: senderUserId, deviceId: senderDeviceId };
    const keepText = keep && keepPayload(keep);
    const opened = await this.open(ciphertext, messageType, sender, keepText).catch((failure) => ({ failure }));
    const { plaintext, identity } =
      'failure' in opened ? await this.openAfter(opened.failure, ciphertext, messageType, sender, recover, keepText) : opened;
    this.sessions.noteDevice(sender);
    const payload = parsePayload<P>(plaintext);
    return { plaintext: payload.content, senderUserId, senderDeviceId, timestamp: clock.now(), type: payload.type, payload, identity };
  }

  private async open(ciphertext: string, messageType: string, { userId, deviceId }: Device, keep?: Keep) {
    const cipher = this.sessions.getSessionCipher(userId, deviceId);
    if (messageType === 'prekey') return cipher.decryptPreKeyWhisperMessage(ciphertext, keep);
    try {
      return await cipher.decryptWhisperMessage(ciphertext, keep);
    } catch (failure) {
      // A first message that is labelled wrongly is malformed as a whisper message. Other failures are real ones.
      if (messageType !== 'whisper' || !this.shouldTryPreKeyFallback() || !isProtocolFailure(failure, 'malformed')) throw failure;
      return cipher.decryptPreKeyWhisperMessage(ciphertext, keep).catch(() => {
        throw failure;
      });
    }
  }

  /** What can still be done about a message that didn't open. What storage or a locked key store refused may open the next time it comes. */
  private async openAfter(first: unknown, ciphertext: string, messageType: string, sender: Device, recover: boolean, keep?: Keep) {
    const who = `${sender.userId}:${sender.deviceId}`;
    const hadExistingSession = await this.sessions.hasSession(sender.userId, sender.deviceId).catch(() => false);
    let failure = first;
    try {
      if (recover && messageType === 'prekey' && this.isIdentityTrustError(first)) {
        log.warn(`[E2E] Identity trust failure on prekey from ${who}. Sender likely reinstalled. Rebuilding session and retrying.`);
        return await decryptFromNewIdentity(this.db, sender, ciphertext, keep);
      }
      if (recover && this.shouldAttemptSessionRecovery(messageType) && isProtocolFailure(first, 'no-session')) {
        log.warn(`[E2E] Attempting session rebuild after decrypt failure for ${who}`);
        const opened = await decryptOrStartAfresh(this.db, sender, ciphertext, keep);
        if (opened) return opened;
      }
    } catch (later) {
      failure = later;
    }
    const stack = failure instanceof Error ? failure.stack : undefined;
    log.error(`[E2E] Decryption failed for ${who}`, 'messageType:', messageType, 'error:', failure, 'stack:', stack);
    throw new E2EError(
      `Failed to decrypt message from ${who}`,
      mustBeSentAgain(messageType, first, failure) ? 'DIRECT_SESSION_RESET_REQUIRED' : 'DECRYPTION_FAILED',
      failure instanceof Error ? failure : undefined,
      { senderUserId: sender.userId, senderDeviceId: sender.deviceId, messageType, hadExistingSession },
    );
  }

  shouldAttemptSessionRecovery = (messageType: string) => messageType === 'whisper';

  /** Our own missing or locked keys say nothing about the other's identity. */
  isIdentityTrustError = (failure: unknown) => isProtocolFailure(failure, 'untrusted-identity');

  shouldTryPreKeyFallback = () => true;

  serializePlaintext = (payload: Payload) => new TextEncoder().encode(JSON.stringify(payload));

  /** @public */
  canEncrypt = (userId: string) =>
    fetchUserDevices(userId).then(
      (devices) => devices.length > 0,
      () => false,
    );

  /** What only this device knows: no word of the server can make it forget that somebody reads encrypted messages. */
  hasMet = (userId: string) => this.identities.hasMet(userId);

  /** Whether the person's keys were ever seen here: they don't go away because the server names none. */
  hasKeys = async (userId: string) => (await this.hasMet(userId)) || new DeviceLists(this.db).hasDevices(userId);

  /** Whether the server names keys of the person, which it may keep to itself. */
  hasPublished = async (userId: string) => (await this.db.$count(deviceKeys, eq(deviceKeys.userId, userId))) > 0;

  /** Whether this device is the person's first one, and something is older than its keys: until then others could only write in clear text. */
  async isFromBeforeKeys(writtenAt: string | undefined): Promise<boolean> {
    const [own] = await this.db.select({ madeAt: signalIdentity.createdAt }).from(signalIdentity).limit(1);
    // What others wrote may be here before the first keys are made.
    if (!own && (await this.identities.hasLocalIdentity())) return false;
    const madeAt = own ? Date.parse(own.madeAt) : clock.now();
    if (!(Date.parse(writtenAt ?? '') < madeAt + SEEN_LATE_MS) || clock.now() > madeAt + FIRST_DAY_MS) return false;
    const others = and(eq(deviceKeys.userId, this.currentUserId), own && ne(deviceKeys.deviceId, this.currentDeviceId));
    return (await this.db.$count(deviceKeys, others)) === 0;
  }

  /** @public */
  async hasSessionsWithUser(userId: string): Promise<boolean> {
    try {
      const devices = await fetchUserDevices(userId);
      const having = await Promise.all(devices.map(({ deviceId }) => this.sessions.hasSession(userId, deviceId)));
      return having.length > 0 && having.every(Boolean);
    } catch {
      return false;
    }
  }

  /** Records the identity that a device shows now. Sessions under a former one are replaced before the next message. @public */
  async handleIdentityKeyChange(userId: string, deviceId: string, identityKey: Bytes): Promise<boolean> {
    const device = { userId, deviceId };
    const changed = await changeSessions(this.db, [device], (pairwise) => {
      const { store, address } = pairwise(device);
      return store.saveIdentity(address.toString(), identityKey);
    });
    if (changed) this.sessions.clearSessionCache(userId, deviceId);
    return changed;
  }

  /** Clears the cached device lists of the person and the user, so that the next message reaches all the devices they have by then. */
  forgetDevices(userId: string) {
    for (const id of [userId, this.currentUserId]) this.sessions.invalidateDeviceCache(id);
  }

  /** Once for each device: which others of the person's are there before anybody can add one. That the server doesn't say so must not put it off. */
  lookAround = singleFlight(async () => {
    const known = await this.identities.getKnownIdentities([this.currentUserId]);
    if (known.some(({ trustLevel }) => trustLevel === 'verified')) return;
    await this.sessions
      .getOwnOtherDeviceSessions(this.currentDeviceId, this.currentUserId)
      .catch((failure) => log.warn('[E2E] Which other devices the person has is unknown:', failure));
    await this.db.transaction((tx) =>
      new SignalIdentityKeyStore(tx).lookAround(this.currentUserId, normalizeDeviceId(this.currentDeviceId)),
    );
  });

  /** Somebody's devices have changed. What leaves from now on for one's own that have other keys is for these. */
  async devicesChanged() {
    // Without keys there is nobody to meet. Once they are published, the devices have changed again.
    if (!(await this.identities.hasLocalIdentity())) return;
    await this.lookAround();
    this.sessions.forgetDevices();
    const published = await this.db.select().from(deviceKeys).where(eq(deviceKeys.userId, this.currentUserId));
    const known = await this.identities.getKnownIdentities([this.currentUserId]);
    for (const { deviceId, identityKeyPublic } of published) {
      const identityKey = fromBase64(identityKeyPublic);
      const met = known.find((identity) => identity.deviceId === normalizeDeviceId(deviceId));
      if (deviceId === this.currentDeviceId || met?.fingerprint === this.identities.computeFingerprint(identityKey)) continue;
      if (met) await this.sessions.rebuildSession(this.currentUserId, deviceId);
      // The person is asked about it before anything is written.
      else await this.handleIdentityKeyChange(this.currentUserId, deviceId, identityKey);
    }
    await this.keepTrust();
  }

  private keepTrust = () =>
    keepTrust(this.db, this.currentUserId).catch((failure) =>
      log.error('[E2E] Whom the person trusts is known only until they sign out:', failure),
    );

  /** Few people compare numbers, and all wait for what is loaded before their chats. */
  private safetyNumbers = async () => new (await import('./safety-number')).SafetyNumberService(this.db, this.currentUserId);

  /** Asks the server who has which devices now, and takes note of identities that have changed. */
  async getSafetyNumber(userId: string): Promise<SafetyNumber | undefined> {
    this.forgetDevices(userId);
    const devices = await this.devicesBetween(userId);
    const numbers = await this.safetyNumbers();
    for (const device of devices) if (await numbers.isOutdated(device)) await this.sessions.rebuildSession(device.userId, device.deviceId);
    return numbers.getSafetyNumber(userId, devices);
  }

  /**
   * Answers false, and marks nothing, when the number no longer stands for those whom messages are encrypted for. Who compares numbers
   * wants nobody to read along, so from now on a new device of their own needs their agreement as well.
   */
  async setUserVerified(userId: string, shown: SafetyNumber, verified: boolean): Promise<boolean> {
    if (verified) await this.identities.vouchForItself(this.currentUserId, normalizeDeviceId(this.currentDeviceId));
    const isMarked = await (await this.safetyNumbers()).setVerified(userId, shown, await this.devicesBetween(userId), verified);
    await this.keepTrust();
    return isMarked;
  }

  /** For another device of the person, as the server names it now. */
  async getDeviceNumber(deviceId: string): Promise<DeviceNumber | undefined> {
    await this.sessions.rebuildSession(this.currentUserId, deviceId);
    return (await this.safetyNumbers()).getDeviceNumber({ userId: this.currentUserId, deviceId });
  }

  /** All that a message to the person is encrypted for. */
  private async devicesBetween(userId: string): Promise<Device[]> {
    const theirs = await this.sessions.ensureSessionsWithUser(userId);
    return [...theirs, ...(await this.sessions.getOwnOtherDeviceSessions(this.currentDeviceId, this.currentUserId))];
  }

  /** The writer accepts the identities that they were told about. */
  async agreeToIdentities(userId: string, fingerprints: string[]) {
    await this.identities.agree(userId, fingerprints, userId === this.currentUserId);
    await this.keepTrust();
  }

  /**
   * Whoever writes has read what was written to them until shortly before: that is withheld from a later identity of theirs. In a chat for two the answers on a session say so more exactly,
   * but not of what the person's other devices have written.
   */
  noteHeard = (userId: string, deviceId: string, isInGroup: boolean) =>
    this.identities.noteHeard(userId, normalizeDeviceId(deviceId), isInGroup);

  /** The earliest moment, in milliseconds, at which a device can have signed in with its account. */
  signedInSince = (userId: string, deviceId: string) => new DeviceLists(this.db).since(userId, normalizeDeviceId(deviceId));

  getTrustState = (userId: string, deviceId: string) => this.identities.getTrustState(userId, deviceId);
  getRemoteIdentityKey = async (userId: string, deviceId: string) =>
    (await this.safetyNumbers()).getRemoteIdentityKeyForDevice(userId, deviceId);
  /** @public */
  preEstablishSessions = (userId: string) => this.sessions.ensureSessionsWithUser(userId);
  clearAll = () => this.sessions.clearAllSessionCaches();
  /** @public */
  getCurrentIdentity = () => ({ userId: this.currentUserId, deviceId: this.currentDeviceId });
}

const entryFor = ({ userId, deviceId }: Device, { type, body }: Message): RecipientCiphertext => ({
  userId,
  deviceId,
  ciphertext: body,
  messageType: type === SIGNAL_MESSAGE_TYPE.PreKeyWhisperMessage ? 'prekey' : 'whisper',
});

function entryOrFailure(device: Device, result: Message | Error): RecipientCiphertext | undefined {
  if (!(result instanceof Error)) return entryFor(device, result);
  if (!(result instanceof Withheld)) log.error(`[E2E] Failed to encrypt for ${device.userId}:${device.deviceId}`, result);
  return undefined;
}

/** The engine's own error would quote the text, and end up in a log. */
function parsePayload<P>(plaintext: Uint8Array): P {
  try {
    return JSON.parse(new TextDecoder().decode(plaintext));
  } catch {
    throw new SyntaxError('The decrypted payload is not JSON');
  }
}

/** Keeps what was written as JSON. Nothing is kept of anything else, but the key that opened it is used up all the same. */
export const keepPayload =
  <P>(keep: Keep<P>): Keep =>
  (plaintext, identity) => {
    try {
      return keep(parsePayload<P>(plaintext), identity);
    } catch (failure) {
      log.warn('[E2E] What was decrypted is no message for here:', failure);
      return undefined;
    }
  };

/**
 * Whether only a new message on a new session can bring the text. First messages count too: after a reinstall, the prekey that one
 * names is gone, or is another one under the same number.
 */
function mustBeSentAgain(messageType: string, first: unknown, last: unknown): boolean {
  if (messageType === 'whisper') return first instanceof ProtocolError;
  return messageType === 'prekey' && last instanceof ProtocolError && last.reason !== 'malformed';
}
