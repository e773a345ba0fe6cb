import { toBinary } from './bytes';
import { requirePublicKey } from './keys';
import type { Primitives } from './primitives';
import { ProtocolError, untrustedIdentity } from './protocol-error';
import { addSession, type PendingPreKey, readRecord, writeRecord } from './record';
import { type Bundle, startSession } from './session';
import type { ProtocolAddress, ProtocolStore } from './store';

/** Starts sessions with one remote device from the keys that it has published. */
export class SessionBuilder {
  constructor(
    private readonly p: Primitives,
    private readonly store: ProtocolStore,
    private readonly address: ProtocolAddress,
  ) {}

  /** The new session becomes the open one. Its first messages carry what the other side needs to set it up, which is given back. */
  async processPreKey(bundle: Bundle): Promise<PendingPreKey | undefined> {
    const { p, store } = this;
    const address = this.address.toString();
    const { signedPreKey, preKey } = bundle;
    const identityKey = new Uint8Array(bundle.identityKey);
    requirePublicKey(identityKey, 'bundle');
    requirePublicKey(signedPreKey.publicKey, 'signed prekey');
    if (preKey) requirePublicKey(preKey.publicKey, 'prekey');
    if (!(await store.isTrustedIdentity(address, identityKey, 'sending'))) throw untrustedIdentity();
    if (!p.curve.signatureIsValid(identityKey, signedPreKey.publicKey, signedPreKey.signature))
      throw new ProtocolError('forged', 'Wrong signature of the signed prekey');

    const session = startSession(p, await store.getIdentityKeyPair(), bundle);
    const record = readRecord(await store.loadSession(address));
    addSession(record, toBinary(p.fromBase64(session.indexInfo.baseKey)), session, p.now());
    await store.storeSession(address, writeRecord(record));
    await store.saveIdentity(address, identityKey);
    return session.pendingPreKey;
  }
}
