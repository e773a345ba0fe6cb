import type { Database } from '@/data/database';
import {
  pendingGroupMessages,
  signalGroupEpochs,
  signalIdentity,
  signalPrekeys,
  signalSenderKeys,
  signalSessions,
  signalSignedPrekey,
  signalTrustState,
} from '@/data/schema/keys';
import { secrets } from '@/platform/storage/secrets';
import { exclusively } from '@/platform/tabs/exclusively';
import { SIGNAL_KEYCHAIN } from '../constants';
import type { StoredIdentity } from './identity-key-store';
import type { TrustRow } from './kept-trust';
import { insertPreKeys } from './prekey-store';
import { type PrivateKeys, privatePreKeys, privateSignedPreKeys } from './private-key-map';

const { IDENTITY_KEY } = SIGNAL_KEYCHAIN;

/** What was built on a set of keys, or beside it. */
const DERIVED = {
  sessions: signalSessions,
  senderKeys: signalSenderKeys,
  trust: signalTrustState,
  groupEpochs: signalGroupEpochs,
  pendingGroupMessages,
};
export type DerivedState = keyof typeof DERIVED;

/** All keys of this device: public halves as rows, private ones as the key store has them. */
export type KeySet = {
  identity: StoredIdentity;
  /** when the person got the identity; nothing for one that they, or other keys of theirs, had before */
  madeAt?: string;
  /** what the person knows of others' keys and has known before */
  trust?: TrustRow[];
  preKeys: (typeof signalPrekeys.$inferInsert)[];
  privatePreKeys: PrivateKeys;
  signedPreKeys: (typeof signalSignedPrekey.$inferInsert)[];
  privateSignedPreKeys: PrivateKeys;
};

type Unfinished = Omit<KeySet, 'identity'> & { emptied: DerivedState[] };
type IdentityEntry = StoredIdentity & { unfinished?: Unfinished };

const writeIdentity = (entry: IdentityEntry) => secrets.write(IDENTITY_KEY, IDENTITY_KEY, JSON.stringify(entry), 'first-unlock');

/**
 * Puts a whole set of keys in the place of the former one and empties what was built on that. Key store and database can't be written in
 * one step, so the identity's entry carries the rest along until everything is in its place: up to that first write the old keys hold,
 * from then on the new ones, and `finishKeyReplacement` completes what a crash interrupted.
 */
export const replaceKeys = (db: Database, { identity, ...keys }: KeySet, emptied: DerivedState[]) =>
  exclusively(IDENTITY_KEY, async () => {
    const entry = { ...identity, unfinished: { ...keys, emptied } };
    await writeIdentity(entry);
    await finish(db, entry);
  });

/** Comes before anyone judges whether key store and database agree. A locked phone needs the keys for the first words of a contact. */
export const finishKeyReplacement = (db: Database) =>
  exclusively(IDENTITY_KEY, async () => {
    await Promise.all([secrets.readEarlier(IDENTITY_KEY), privatePreKeys.readEarlier(), privateSignedPreKeys.readEarlier()]);
    const text = await secrets.read(IDENTITY_KEY);
    if (text?.includes('"unfinished":')) await finish(db, JSON.parse(text));
  });

async function finish(db: Database, { unfinished, ...identity }: IdentityEntry) {
  if (!unfinished) return;
  await privatePreKeys.replace(unfinished.privatePreKeys);
  await privateSignedPreKeys.replace(unfinished.privateSignedPreKeys);
  await db.transaction(async (tx) => {
    for (const table of [signalIdentity, signalPrekeys, signalSignedPrekey]) await tx.delete(table);
    for (const name of unfinished.emptied) await tx.delete(DERIVED[name]);
    const { registrationId, pubKey } = identity;
    await tx.insert(signalIdentity).values({ id: 'local', registrationId, identityKeyPublic: pubKey, createdAt: unfinished.madeAt ?? '' });
    if (unfinished.trust?.length) await tx.insert(signalTrustState).values(unfinished.trust);
    await insertPreKeys(tx, unfinished.preKeys);
    if (unfinished.signedPreKeys.length > 0) await tx.insert(signalSignedPrekey).values(unfinished.signedPreKeys);
  });
  await writeIdentity(identity);
}

/** All at once: sessions of one moment must not stand beside group keys of another. */
export const emptyDerivedState = (db: Database, names: DerivedState[]) =>
  db.transaction(async (tx) => {
    for (const name of names) await tx.delete(DERIVED[name]);
  });
