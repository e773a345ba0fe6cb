/*
 * Builds one party of the pairwise protocol on plain maps, which the store works on and the caller
 * can inspect or change. One party publishes a bundle, the other passes it to `with(name).start`
 * and then writes; the first reads through its own `with`.
 */
import { generateKeyPair, generatePreKey, generateSignedPreKey } from '@/crypto/signal/keys';
import type { Bytes, KeyPair, Primitives } from '@/crypto/signal/primitives';
import type { Bundle } from '@/crypto/signal/session';
import { SessionBuilder } from '@/crypto/signal/session-builder';
import { SessionCipher } from '@/crypto/signal/session-cipher';
import { ProtocolAddress, type ProtocolStore } from '@/crypto/signal/store';

type Keys = { identity: KeyPair; registrationId: number; signedPreKeys: Map<number, KeyPair>; preKeys: Map<number, KeyPair> };

/** One device of the pairwise protocol with its whole storage in memory. */
export function protocolParty(p: Primitives, keys: Partial<Keys> = {}) {
  // Maps that are passed in are used directly, so parties given the same ones share their prekeys.
  const { identity = generateKeyPair(p), registrationId = 1, signedPreKeys = new Map(), preKeys = new Map() }: Partial<Keys> = keys;
  // Each load gets its own private key bytes, so overwriting them after use leaves the stored pair
  // intact. An unknown id stays undefined.
  const copy = (pair?: KeyPair) => pair && { ...pair, privKey: pair.privKey.slice() };
  const sessions = new Map<string, string>();
  const identities = new Map<string, string>();
  const store: ProtocolStore = {
    getIdentityKey: async () => identity.pubKey,
    getIdentityKeyPair: async () => copy(identity) as KeyPair,
    getLocalRegistrationId: async () => registrationId,
    // An unknown address passes, as its key is compared with itself; a known one must show the
    // same key. Base64 makes the bytes comparable by value.
    isTrustedIdentity: async (address, key) => (identities.get(address) ?? p.toBase64(key)) === p.toBase64(key),
    // The new key replaces a differing one, and is trusted from then on. True means a change, so a
    // first key gives false.
    async saveIdentity(address, key) {
      const known = identities.get(address);
      identities.set(address, p.toBase64(key));
      return known !== undefined && known !== p.toBase64(key);
    },
    mayStillWrite: async () => true,
    loadPreKey: async (id) => copy(preKeys.get(id)),
    removePreKey: async (id) => void preKeys.delete(id),
    loadSignedPreKey: async (id) => copy(signedPreKeys.get(id)),
    loadSession: async (address) => sessions.get(address),
    storeSession: async (address, record) => void sessions.set(address, record),
  };
  return {
    identity,
    store,
    sessions,
    identities,
    preKeys,
    /** Publishes a signed prekey and, unless they have run out, a one-time prekey. */
    publish(withPreKey = true): Bundle {
      // With an empty map the first call asks for id 1, the next for 2. The one-time prekey reuses
      // that number in its own map.
      const { keyId, keyPair, signature } = generateSignedPreKey(p, identity, signedPreKeys.size + 1);
      signedPreKeys.set(keyId, keyPair);
      const bundle = { registrationId, identityKey: identity.pubKey, signedPreKey: { keyId, publicKey: keyPair.pubKey, signature } };
      if (!withPreKey) return bundle;
      const preKey = generatePreKey(p, keyId);
      preKeys.set(preKey.keyId, preKey.keyPair);
      return { ...bundle, preKey: { keyId: preKey.keyId, publicKey: preKey.keyPair.pubKey } };
    },
    /** The way to another party. */
    with(name: string) {
      const address = new ProtocolAddress(name, 1);
      // Builder and cipher meet only in the store: the session that `start` saves there is the one
      // `write` loads.
      const cipher = new SessionCipher(p, store, address);
      return {
        start: (bundle: Bundle) => new SessionBuilder(p, store, address).processPreKey(bundle),
        write: (text: string, options?: { clearPendingPreKey: boolean }) => cipher.encrypt(new TextEncoder().encode(text), options),
        // Type 3 is a prekey message, which can set up the reader's session, so the reader needs
        // no `start`.
        read: ({ type, body }: { type: number; body: string }) =>
          (type === 3 ? cipher.decryptPreKeyWhisperMessage(body) : cipher.decryptWhisperMessage(body)).then((plaintext: Bytes) =>
            new TextDecoder().decode(plaintext),
          ),
      };
    },
  };
}
