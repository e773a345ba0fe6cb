/*
 * Checks sealing and the backup key, with temporaryFiles and secrets as their storage. The tests
 * share two entries of the key store, so the steps after each test restore the spies, delete both
 * entries and check that they are gone. Failures of the key store are brought about by replacing
 * single methods of secrets.
 */
import { pbkdf2Sync } from 'node:crypto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFiles } from '@/platform/disk/files';
import { secrets } from '@/platform/storage/secrets';
import * as keys from './backup-encryption';
import * as files from './sealed-backup';

const encryption = { ...keys, ...files };
const [KEY, SALT] = ['mivra-backup-key', 'mivra-backup-key-salt'];
const stored = () => Promise.all([secrets.read(KEY), secrets.read(SALT)]);

// With void the hook returns nothing; Vitest would take the returned mock, a function, for a
// cleanup and call it.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));
afterEach(async () => {
  // Comes first, since deleting needs the original secrets.remove. The deletion swallows its
  // failures, so the check below is what reveals one.
  vi.restoreAllMocks();
  await encryption.deleteKeyFromKeychain();
  expect(await stored()).toEqual([null, null]);
});

test.each([0, 1, 70_000])('a file of %i bytes comes back; any changed byte behind the salt is noticed', async (length) => {
  const plain = new Uint8Array(length).map((_, at) => at * 7);
  const key = encryption.generateEncryptionKey();
  await temporaryFiles.writeBytes('plain', plain);
  // 60 is the header: 32 bytes of salt, 12 of IV and 16 of tag. The ciphertext is as long as the
  // plaintext.
  expect((await encryption.encryptFile('plain', 'sealed', key)).encryptedSize).toBe(length + 60);
  await encryption.decryptFile('sealed', 'opened', key);
  expect(Buffer.compare(await temporaryFiles.readBytes('opened'), plain)).toBe(0);

  const sealed = await temporaryFiles.readBytes('sealed');
  // The first byte of the IV, the first of the tag and the last of the file, which with length 0
  // is the tag's last, 59.
  for (const at of [32, 44, 59 + length]) {
    const changed = sealed.slice();
    changed[at] = (changed[at] ?? 0) ^ 1;
    await temporaryFiles.writeBytes('changed', changed);
    await expect(encryption.decryptFile('changed', 'never', key)).rejects.toMatchObject({ code: 'WRONG_PASSPHRASE' });
  }
  // One byte less than a header, hence another code than for a wrong key.
  await temporaryFiles.writeBytes('short', sealed.slice(0, 59));
  await expect(encryption.decryptFile('short', 'never', key)).rejects.toMatchObject({ code: 'DECRYPTION_FAILED' });
  expect(await temporaryFiles.exists('never')).toBe(false);
});

test('the backup key is random until a passphrase is set, whose salt then opens files anywhere', async () => {
  const random = await encryption.getEncryptionKeyForBackup();
  expect(random).toMatchObject({ salt: null, isPassphraseDerived: false });
  expect(await encryption.getEncryptionKeyForBackup()).toEqual(random);
  expect(await encryption.verifyPassphrase('correct horse')).toBe(false);

  const { key, salt } = await encryption.storePassphraseDerivedKey('correct horse');
  expect(await encryption.getEncryptionKeyForBackup()).toEqual({ key, salt, isPassphraseDerived: true });
  expect(await encryption.verifyPassphrase('correct horse')).toBe(true);
  expect(await encryption.verifyPassphrase('correct horse ')).toBe(false);
  await temporaryFiles.writeBytes('plain', new Uint8Array(3));
  await encryption.encryptFile('plain', 'sealed', key, salt);
  // The salt alone still says that a passphrase is configured, so a missing key is an error and
  // not a reason to make a random one.
  await secrets.remove(KEY);
  await expect(encryption.getEncryptionKeyForBackup()).rejects.toMatchObject({ code: 'KEYCHAIN_ERROR' });
  await expect(encryption.getEncryptionKeyForRestore('sealed')).rejects.toMatchObject({ code: 'DECRYPTION_FAILED' });
  expect(await encryption.getEncryptionKeyForRestore('sealed', 'correct horse')).toEqual(key);
});

test('a passphrase opens its backup from every keyboard', async () => {
  // On the first keyboard tones are characters of their own.
  const [typed, elsewhere] = ['cà phê sữa đá'.normalize('NFD'), 'cà phê sữa đá'.normalize('NFC')];
  expect(typed).not.toBe(elsewhere);
  await temporaryFiles.writeBytes('plain', new Uint8Array(3));
  const { key, salt } = await encryption.storePassphraseDerivedKey(typed);
  await encryption.encryptFile('plain', 'sealed', key, salt);
  for (const passphrase of [typed, elsewhere]) {
    expect(await encryption.verifyPassphrase(passphrase)).toBe(true);
    await encryption.openBackup('sealed', 'opened', passphrase);
  }
  await expect(encryption.openBackup('sealed', 'never', 'cà phê đen')).rejects.toMatchObject({ code: 'WRONG_PASSPHRASE' });

  // An earlier version took the characters as they came.
  const former = new Uint8Array(pbkdf2Sync(typed, salt, 100_000, 32, 'sha256'));
  await encryption.encryptFile('plain', 'sealed', former, salt);
  await encryption.openBackup('sealed', 'opened', typed);
});

// If writing the salt's entry fails, nothing has changed yet; if the key's fails, the salt's entry
// already holds the new pair and has to be written back.
test.each([KEY, SALT])('when %s cannot be written, the former key and salt are in place', async (failing) => {
  await encryption.storePassphraseDerivedKey('the former one');
  const before = await stored();
  const write = secrets.write;
  vi.spyOn(secrets, 'write').mockImplementation(async (service, ...rest) => {
    if (service === failing) throw new Error('no room');
    await write(service, ...rest);
  });
  await expect(encryption.storePassphraseDerivedKey('the next one')).rejects.toThrow('Failed to store');
  expect(await stored()).toEqual(before);
});

test('an app that ends while a new passphrase is stored leaves one of the two, which opens the next backup', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const outcomes: string[] = [];
  // Each round allows one more change to the key store than the last, until a round has a change
  // to spare.
  for (let survived = 0; outcomes.at(-1) !== 'done'; survived++) {
    await encryption.storePassphraseDerivedKey('old');
    let left = survived;
    // Once the app has ended, nothing is put in order either.
    for (const change of ['write', 'remove'] as const) {
      const original = secrets[change] as (...entry: string[]) => Promise<void>;
      vi.spyOn(secrets, change).mockImplementation(async (...entry: string[]) => {
        if (left-- <= 0) throw new Error('the app ended');
        await original(...entry);
      });
    }
    const stored = await encryption.storePassphraseDerivedKey('new').catch(() => null);
    vi.mocked(secrets.write).mockRestore();
    vi.mocked(secrets.remove).mockRestore();

    // Plays the next start: withKeys first completes what the salt's entry still carries.
    const { key, salt } = await encryption.getEncryptionKeyForBackup();
    const opening = [];
    for (const passphrase of ['old', 'new'])
      if (Buffer.from(await encryption.deriveKeyFromPassphrase(passphrase, salt ?? new Uint8Array(32))).equals(key))
        opening.push(passphrase);
    expect(opening).toHaveLength(1);
    outcomes.push(stored && left > 0 ? 'done' : `${opening}`);
  }
  // With no change allowed the old passphrase stays. From one on, the salt's entry carries the new
  // key along, so the new passphrase holds. Storing takes four writes: the pair, the key, then key
  // and salt again from finishNewPassphrase. An allowance of exactly four leaves nothing over, so
  // that round still says 'new'; five ends the loop.
  expect(outcomes).toEqual(['old', 'new', 'new', 'new', 'new', 'done']);
});

test('a locked key store is not given a new key', async () => {
  await encryption.getEncryptionKeyForBackup();
  const before = await stored();
  const read = vi.spyOn(secrets, 'read').mockRejectedValue(new Error('locked'));
  await expect(encryption.getEncryptionKeyForBackup()).rejects.toThrow('locked');
  await expect(encryption.verifyPassphrase('any')).rejects.toThrow('locked');
  // stored() reads through the same method, so the spy has to go first.
  read.mockRestore();
  expect(await stored()).toEqual(before);
});
