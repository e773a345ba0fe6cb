import { fromBinary, toBinary } from './bytes';
import type { Bytes, Primitives } from './primitives';
import { ProtocolError, untrustedIdentity } from './protocol-error';
import {
  addSession,
  byAge,
  clearPendingPreKeys,
  isAnswered,
  isSpent,
  noteUse,
  openSession,
  type PendingPreKey,
  readRecord,
  type Session,
  type SessionRecord,
  writeRecord,
} from './record';
import { acceptSession, expectsNewChain, findByAgreement, open, type Received, receivingChain, seal } from './session';
import type { ProtocolAddress, ProtocolStore } from './store';
import { type PreKeyMessage, readPreKey, readWhisper, writePreKey } from './wire';

const WHISPER = 1;
const PREKEY = 3;

/** Bodies are binary text, one character a byte. */
export type Message = { type: typeof WHISPER | typeof PREKEY; body: string };

export type EncryptOptions = { clearPendingPreKey?: boolean; pendingPreKey?: PendingPreKey };

/** What a message on a known session said, whose session it is, and whether its writer had read one of ours there. */
type Opened = { plaintext: Bytes; identityKey: Bytes; isAnswer: boolean };

/**
 * Encrypts and decrypts what goes between us and one remote device. Every operation loads the record once and, if all went well,
 * stores it once; when one throws, nothing has changed.
 */
export class SessionCipher {
  constructor(
    private readonly p: Primitives,
    private readonly store: ProtocolStore,
    private readonly address: ProtocolAddress,
  ) {}

  /**
   * Until the other side answers, messages on a session that we started are of type 3. Whoever clears the pending prekey along with
   * one makes the next ones type 1, and may give it back for one more message that sets the session up.
   */
  async encrypt(plaintext: Uint8Array, { clearPendingPreKey = false, pendingPreKey }: EncryptOptions = {}): Promise<Message> {
    const { p, store } = this;
    const address = this.address.toString();
    const record = readRecord(await store.loadSession(address));
    const session = openSession(record);
    if (!session) throw new ProtocolError('no-session', `No session with ${address}`);
    const { remoteIdentityKey } = session.indexInfo;
    if (!(await store.isTrustedIdentity(address, p.fromBase64(remoteIdentityKey), 'sending'))) throw untrustedIdentity();

    if (pendingPreKey?.baseKey === session.indexInfo.baseKey) session.pendingPreKey = pendingPreKey;

    const identityKey = await store.getIdentityKey();
    const message = seal(p, session, identityKey, plaintext);
    const pending = session.pendingPreKey;
    const body = pending
      ? writePreKey({
          registrationId: await store.getLocalRegistrationId(),
          preKeyId: pending.preKeyId ?? 0,
          signedPreKeyId: pending.signedKeyId,
          baseKey: p.fromBase64(pending.baseKey),
          identityKey,
          message,
        })
      : message;
    if (clearPendingPreKey) clearPendingPreKeys(record);
    await store.storeSession(address, writeRecord(record));
    return { type: pending ? PREKEY : WHISPER, body: toBinary(body) };
  }

  async decryptWhisperMessage(body: string): Promise<Bytes> {
    const { store } = this;
    const message = readWhisper(fromBinary(body));
    const address = this.address.toString();
    const record = readRecord(await store.loadSession(address));
    const opened = this.openWithAny(record, await store.getIdentityKey(), message);
    return this.accept(opened, record);
  }

  private openWithAny(record: SessionRecord, identityKey: Bytes, message: Received): Opened {
    const { p } = this;
    const name = p.toBase64(message.ratchetKey);
    const known = Object.values(record.sessions).find((session) => receivingChain(session, name));
    if (known) return this.openOn(known, record, identityKey, message);
    for (const [, session] of byAge(record)) {
      if (!expectsNewChain(session)) continue;
      try {
        return this.openOn(session, record, identityKey, message);
      } catch (failure) {
        if (!(failure instanceof ProtocolError)) throw failure;
      }
    }
    const isKnownThere = Object.values(record.sessions).some(isAnswered);
    throw new ProtocolError(isKnownThere ? 'unknown-session' : 'no-session', `No session with ${this.address} opens this message`);
  }

  private openOn(session: Session, record: SessionRecord, identityKey: Bytes, message: Received): Opened {
    const isFirstAnswer = !isAnswered(session);
    // A new ratchet key is made when a message of ours arrives. On a closed session it may be a late one.
    const isAnswer = session === openSession(record) && !receivingChain(session, this.p.toBase64(message.ratchetKey));
    const plaintext = open(this.p, session, identityKey, message);
    noteUse(record, session, isFirstAnswer, this.p.now());
    return { plaintext, identityKey: this.p.fromBase64(session.indexInfo.remoteIdentityKey), isAnswer };
  }

  /** Stores what a message on a known session has changed. */
  private async accept({ plaintext, identityKey, isAnswer }: Opened, record: SessionRecord): Promise<Bytes> {
    const address = this.address.toString();
    if (!(await this.store.mayStillWrite(address, identityKey))) throw untrustedIdentity();
    await this.store.storeSession(address, writeRecord(record), isAnswer);
    return plaintext;
  }

  /** A first message. The sender is checked before anything is decrypted, and nothing is stored before the message has proved genuine. */
  async decryptPreKeyWhisperMessage(body: string): Promise<Bytes> {
    const { p, store } = this;
    const first = readPreKey(fromBinary(body));
    const message = readWhisper(first.message);
    const address = this.address.toString();
    const record = readRecord(await store.loadSession(address));
    const baseKey = toBinary(first.baseKey);

    const known = record.sessions[baseKey];
    if (known) return this.openFirstOn(known, record, first, message);

    if (!(await store.isTrustedIdentity(address, first.identityKey, 'receiving'))) throw untrustedIdentity();
    const ours = await this.ownKeys(first);
    const session = acceptSession(p, ours, first.identityKey, first.baseKey, first.registrationId);
    const plaintext = open(p, session, ours.identity.pubKey, message);
    // Prevents a replay: a key has several encodings, and with an altered base key the same message would be read a second time.
    const same = findByAgreement(p, record, first.baseKey);
    if (same) return this.openFirstOn(same, record, first, message);
    addSession(record, baseKey, session, p.now());
    await store.storeSession(address, writeRecord(record));
    await store.saveIdentity(address, first.identityKey);
    if (first.preKeyId) await store.removePreKey(first.preKeyId);
    return plaintext;
  }

  private async openFirstOn(known: Session, record: SessionRecord, { identityKey }: PreKeyMessage, message: Received): Promise<Bytes> {
    if (isSpent(known)) throw new ProtocolError('repeated', 'The session of this first message is over');
    if (known.indexInfo.remoteIdentityKey !== this.p.toBase64(identityKey)) throw untrustedIdentity();
    return this.accept(this.openOn(known, record, await this.store.getIdentityKey(), message), record);
  }

  private async ownKeys({ preKeyId, signedPreKeyId }: PreKeyMessage) {
    const signedPreKey = await this.store.loadSignedPreKey(signedPreKeyId);
    const preKey = preKeyId ? await this.store.loadPreKey(preKeyId) : undefined;
    if (!signedPreKey || (preKeyId && !preKey)) throw new ProtocolError('missing-prekey', 'The prekey of this first message is gone');
    return { identity: await this.store.getIdentityKeyPair(), signedPreKey, preKey };
  }
}
