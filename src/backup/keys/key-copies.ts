import { readSession } from '@/api/session/session';
import { E2EError } from '@/crypto/e2e-error';
import { fetchUserDevices, getDeviceStatus } from '@/crypto/keys/key-server';
import { clock, withinTime } from '@/platform/basics/clock';
import { simpleUuid } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { toBase64 } from '@/platform/crypto/base64';
import type { Bytes } from '@/platform/crypto/crypto.types';
import { temporaryFiles } from '@/platform/disk/files';
import { keyValue } from '@/platform/storage/key-value';
import { exclusively } from '@/platform/tabs/exclusively';
import { extractSaltFromFile, getPassphraseKey, newPassphraseKey, type PassphraseKey, passphraseKeyFor } from '../backup-encryption';
import { cloudStorage, deleteCloudFile, getCloudFileInfo, listCloudFolder } from '../cloud-storage';
import { nameMark } from '../name-mark';
import type { KeyBackupService, OpenedKeys } from './key-backup-service';

const FOLDER = 'e2e-keys';
/** Earlier versions had this one copy, of whoever had last used the drive. */
const FORMER = 'signal-keys-backup.enc';
/** Whoever waits for so small a file holds up others. */
const DOWNLOAD_MS = 2 * 60_000;

export type SealedKeys = { name: string; bytes: Bytes };
/** No copy is there, or none of them has this passphrase, or the drive doesn't give them out. */
export type NotOpened = 'none' | 'refused' | 'silent';
/** A new passphrase on its way into force. */
type Change = { next: string; isNew: boolean; former: string[] };

const ownId = async () => (await readSession())?.user._id ?? '';
const nameFor = (userId: string, salt?: Uint8Array) => `signal-keys-${nameMark(userId)}-${salt ? `${nameMark(salt)}.enc` : ''}`;
/** What the copy lacks goes there with the next start, should the drive be out of order now. */
const outdatedOf = (userId: string) => `@mivra_key_copy_outdated_${userId}`;
const changeOf = (userId: string) => `@mivra_passphrase_change_${userId}`;
/** The salt of the former copy, where this device may have put it there or has opened it. */
const knownFormerOf = (userId: string) => `@mivra_known_key_copy_${userId}`;

/** What one window finds in the drive has to hold until it is done there: else it removes what another is just putting in force. */
const inTurn = <Result>(task: () => Promise<Result>) => exclusively('key copies', task);

/** Who has never published any keys has none in the cloud. */
export const hasEverHadKeys = async () => (await fetchUserDevices(await ownId())).length > 0;

/** The former copy doesn't say whose it is. Another account on the same drive may well have the same passphrase. */
async function isOwnIdentity(identityKey: string): Promise<boolean> {
  const devices = await fetchUserDevices(await ownId());
  const states = await Promise.all(devices.map(({ deviceId }) => getDeviceStatus(deviceId, identityKey)));
  if (states.some(({ identityKeyMatches }) => identityKeyMatches)) return true;
  if (states.some(({ registered }) => !registered)) throw new Error('Whose keys these are is not known just now.');
  return false;
}

/**
 * The person's keys in their cloud drive: one copy for each passphrase, named after both. A passphrase is in force for as long as its copy is
 * there. A new one gets a copy beside the former's, which goes only once this device goes on with the new one: whatever gets lost on the way,
 * the passphrase that the person was told to be in force opens their keys.
 */
export class KeyCopies {
  private hasFolder = false;

  constructor(private readonly backup: KeyBackupService) {}

  /** What the person can be offered. It is one question: some drives take long for each. */
  async find(): Promise<string[]> {
    const { own, hasFormer } = await this.list();
    return own.length || !hasFormer || !(await hasEverHadKeys()) ? own : [FORMER];
  }

  /** The keys as they were last, of all that the passphrase opens. An older Mivra on another device may still renew the former copy. */
  async open(passphrase: string): Promise<OpenedKeys | NotOpened> {
    const userId = await ownId();
    const opened = await this.openAny(passphrase);
    // Nobody gets the keys of a person who has signed out meanwhile.
    return userId === (await ownId()) ? opened : 'silent';
  }

  private async openAny(passphrase: string): Promise<OpenedKeys | NotOpened> {
    const { own, hasFormer } = await this.list();
    const former = hasFormer && (await hasEverHadKeys()) ? [FORMER] : [];
    if (!own.length && !former.length) return 'none';
    let isSilent = false;
    for (const names of [own, former]) {
      const opened: OpenedKeys[] = [];
      for (const name of names)
        try {
          opened.push(...(await this.openOne(name, passphrase)));
        } catch (failure) {
          log.warn('[KeyRecoveryService] Failed to restore keys from cloud:', failure);
          isSilent ||= !(failure instanceof E2EError);
        }
      const [newest] = opened.sort((one, other) => other.keys.exportedAt - one.keys.exportedAt);
      if (newest) return newest;
    }
    return isSilent ? 'silent' : 'refused';
  }

  private async openOne(name: string, passphrase: string): Promise<OpenedKeys[]> {
    const file = await this.download(name);
    const opened = await this.backup.open(file, passphrase);
    if (name !== FORMER) return [opened];
    if (!(await isOwnIdentity(opened.keys.identityKeyPair.pubKey))) return [];
    await keyValue.write(knownFormerOf(await ownId()), toBase64(extractSaltFromFile(file)));
    return [opened];
  }

  seal = async (key: PassphraseKey): Promise<SealedKeys> => ({
    name: nameFor(await ownId(), key.salt),
    bytes: await this.backup.sealWith(key),
  });

  async upload({ name, bytes }: SealedKeys) {
    const cloud = cloudStorage();
    if (!this.hasFolder && !(await cloud.exists(FOLDER))) await cloud.createFolder(FOLDER);
    this.hasFolder = true;
    await withWorkingFile('e2e-backup', async (path) => {
      await temporaryFiles.writeBytes(path, bytes);
      await cloud.upload(`${FOLDER}/${name}`, path, 'application/octet-stream');
    });
  }

  /**
   * Brings this device's keys up to date there, if they have changed or are missing. Answers 'changed' when another device of the person has
   * put another passphrase in force: the one from here doesn't come back by itself.
   */
  async update(hasChanged: boolean, seal: (key: PassphraseKey) => Promise<SealedKeys>): Promise<'current' | 'changed' | 'unprotected'> {
    const outdated = outdatedOf(await ownId());
    const noteOutdated = () => keyValue.write(outdated, simpleUuid());
    if (hasChanged) await noteOutdated();
    return inTurn(async () => {
      await this.finishChange();
      const key = await getPassphraseKey();
      if (!key) return 'unprotected';
      const { own, hasFormer } = await this.list();
      const isThere = own.includes(nameFor(await ownId(), key.salt));
      if (!isThere && hasFormer) await this.noteFormer(key);
      if (!isThere && own.length) return 'changed';
      // Of an upload that fails some drives keep the name, with nothing in it.
      if (!isThere) await noteOutdated();
      const due = await keyValue.read(outdated);
      if (due) {
        await this.upload(await seal(key));
        // They may have changed again meanwhile.
        if ((await keyValue.read(outdated)) === due) await keyValue.remove(outdated);
      }
      await this.replaceFormer(hasFormer);
      return 'current';
    });
  }

  /** Puts a passphrase in force. `keep` stores it on this device. */
  changePassphrase = (passphrase: string, keep: (key: PassphraseKey) => Promise<unknown>) =>
    inTurn(async () => {
      const userId = await ownId();
      await this.finishChange();
      const { own, hasFormer } = await this.list();
      const stored = await getPassphraseKey();
      const isInForce = stored !== null && own.includes(nameFor(userId, stored.salt));
      if (stored && !isInForce && hasFormer) await this.noteFormer(stored);
      const known = isInForce ? await passphraseKeyFor(passphrase) : null;
      // Of several, some device has yet to remove all but one: what is put in force now gets a name that none is after.
      const present = own.length === 1 ? (known ?? (await this.keyInForce(own, passphrase))) : undefined;
      const key = present ?? (await newPassphraseKey(passphrase));
      const sealed = await this.seal(key);
      const { name } = sealed;
      const change: Change = { next: name, isNew: !own.includes(name), former: own.filter((other) => other !== name) };
      await keyValue.write(changeOf(userId), JSON.stringify(change));
      const finish = () => this.finishChange().catch((failure) => log.warn('[KeyRecoveryService] A copy of the keys goes later:', failure));
      try {
        await this.upload(sealed);
        // The next person's backups must not get this passphrase.
        if ((await ownId()) !== userId) throw new Error('Whose passphrase this is has signed out.');
        await keep(key);
      } catch (failure) {
        void inTurn(finish);
        throw failure;
      }
      // Until it is gone, the person's other devices take the former passphrase for the present one.
      await finish();
    });

  /** Another device may have set the same passphrase: then both go on with one copy. */
  private async keyInForce(own: string[], passphrase: string): Promise<PassphraseKey | undefined> {
    const stored = await getPassphraseKey();
    const known = stored && nameFor(await ownId(), stored.salt);
    for (const name of own) {
      const [opened] = name === known ? [] : await this.openOne(name, passphrase).catch(() => []);
      if (opened) return opened.passphraseKey;
    }
    return undefined;
  }

  /** Whether a new passphrase has yet to come into force, or to be forgotten. */
  isChanging = async () => (await keyValue.read(changeOf(await ownId()))) !== null;

  /** Removes the copy of the passphrase that isn't in force: the former one's, or that of a new one that never came so far. */
  private async finishChange() {
    const userId = await ownId();
    const text = await keyValue.read(changeOf(userId));
    if (!text) return;
    const { next, isNew, former }: Change = JSON.parse(text);
    const stored = await getPassphraseKey();
    const isInForce = stored !== null && nameFor(userId, stored.salt) === next;
    const { own } = await this.list();
    // Another device may have put the new one in force by now: then the former is gone, and this is the last copy.
    const mayGo = isNew && (!former.length || former.some((name) => own.includes(name)));
    const useless = isInForce ? (own.includes(next) ? former : []) : mayGo ? [next] : [];
    for (const name of useless) await deleteCloudFile(`${FOLDER}/${name}`);
    await keyValue.remove(changeOf(userId));
  }

  /** Before a passphrase has a copy under the person's name, the former one may be of this device. */
  private async noteFormer({ salt }: PassphraseKey) {
    const known = knownFormerOf(await ownId());
    if (!(await keyValue.read(known))) await keyValue.write(known, toBase64(salt));
  }

  private async replaceFormer(hasFormer: boolean) {
    const known = knownFormerOf(await ownId());
    const salt = await keyValue.read(known);
    if (!salt) return;
    if (hasFormer && toBase64(extractSaltFromFile(await this.download(FORMER))) === salt) await deleteCloudFile(`${FOLDER}/${FORMER}`);
    await keyValue.remove(known);
  }

  async changedAt(): Promise<Date | null> {
    const [name] = await this.find();
    return name ? (await getCloudFileInfo(`${FOLDER}/${name}`)).modifiedAt : null;
  }

  async removeAll() {
    for (const name of await this.find()) await deleteCloudFile(`${FOLDER}/${name}`);
  }

  private async list() {
    const names = await listCloudFolder(FOLDER);
    this.hasFolder = names !== null;
    const beginning = nameFor(await ownId());
    return { own: names?.filter((name) => name.startsWith(beginning)) ?? [], hasFormer: names?.includes(FORMER) ?? false };
  }

  private async download(name: string): Promise<Bytes> {
    let copy = new Uint8Array();
    await withWorkingFile('e2e-restore', async (path) => {
      await withinTime(cloudStorage().download(`${FOLDER}/${name}`, path), DOWNLOAD_MS, 'The cloud drive takes too long.');
      copy = await temporaryFiles.readBytes(path);
    });
    return copy;
  }
}

async function withWorkingFile(name: string, use: (path: string) => Promise<void>) {
  const path = `${name}-${clock.now()}.enc`;
  try {
    await use(path);
  } finally {
    await temporaryFiles.remove(path).catch(() => {});
  }
}
