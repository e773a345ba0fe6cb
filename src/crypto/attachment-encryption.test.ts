/*
 * Runs the attachment service against real files in the temporary folder. The tests seal a plain
 * file and open it again, then spoil the stored bytes, the key or the length and expect a refusal
 * that leaves no file behind. The last one checks the temporary names and their removal.
 */
import { describe, expect, it } from 'vitest';
import { fileSystem } from '@/platform/disk/file-system';
import { AttachmentEncryptionService as service } from './attachment-encryption';

const { temporary } = fileSystem.folders;
/**
 * Values wrap at 256. The shifted part makes stretches of 512 bytes differ: byte 0 is 0, while
 * byte 512 is 3585, stored as 1.
 */
const bytes = (length: number) => new Uint8Array(length).map((_, at) => at * 7 + (at >> 9));

async function write(name: string, content: Uint8Array<ArrayBuffer>) {
  const path = `${temporary}/${name}`;
  const file = await fileSystem.create(path);
  await file.write(content);
  await file.close();
  return path;
}
async function read(path: string) {
  const file = await fileSystem.open(path);
  const content = await file.read(file.size);
  await file.close();
  return content;
}
/**
 * Sorted, so that two listings compare whatever order the folder gives.
 */
const names = async () => (await fileSystem.list(temporary)).map(({ name }) => name).sort();

describe('an attachment', () => {
  it.each([0, 1, 15, 16, 17, 65_536, 1_048_576, 3_000_001])('of %i bytes comes back as it was', async (size) => {
    const path = await write('plain', bytes(size));
    const sealed = await service.encryptAttachment(`file://${path}`, 'text/plain', 'notes.txt');
    // The tag adds 16 bytes, so even an empty file is stored as 16.
    expect([sealed.fileSize, sealed.encryptedSize, (await read(sealed.encryptedFilePath)).length]).toEqual([size, size + 16, size + 16]);
    const opened = await service.decryptAttachment(sealed.encryptedFilePath, sealed);
    expect(Buffer.from(await read(opened)).equals(bytes(size))).toBe(true);
  });

  it('is refused when a byte was changed, the key is another one or the file is cut off, and nothing stays behind', async () => {
    const sealed = await service.encryptAttachment(await write('plain', bytes(100_000)), 'text/plain', 'notes.txt');
    const stored = await read(sealed.encryptedFilePath);
    const before = await names();
    // The first byte, one in the middle and the last: 100,000 bytes and the tag make 100,016, so
    // the last index is 100,015.
    for (const at of [0, 50_000, 100_015]) {
      const changed = stored.map((byte, place) => (place === at ? byte ^ 1 : byte));
      await write('changed', changed);
      await expect(service.decryptAttachment(`${temporary}/changed`, sealed)).rejects.toThrow('Attachment digest mismatch');
    }
    // A SHA-256 hash has the 32 bytes of a key. The digest still matches here, so the refusal has
    // to come from the key.
    const otherKey = { ...sealed, key: sealed.plaintextHash };
    await expect(service.decryptAttachment(sealed.encryptedFilePath, otherKey)).rejects.toThrow();
    // One byte less than a tag, which is refused by size before anything is opened.
    await write('changed', stored.slice(0, 15));
    await expect(service.decryptAttachment(`${temporary}/changed`, sealed)).rejects.toThrow('Invalid encrypted attachment');
    expect((await names()).filter((name) => name !== 'changed')).toEqual(before);
  });

  it('has a temporary name that every file system takes', async () => {
    const path = await write('plain', bytes(3));
    // The separators must become underscores, and 300 letters of two bytes each must be shortened
    // without losing the extension.
    const { encryptedFilePath } = await service.encryptAttachment(path, 'text/plain', `../a\\b/${'ä'.repeat(300)}.pdf`);
    const name = encryptedFilePath.slice(temporary.length + 1);
    expect(name).toMatch(/^enc-[0-9a-f-]{36}-\.\._a_b_ä+\.pdf$/);
    expect(new TextEncoder().encode(name).length).toBeLessThan(255);
    await service.cleanupFile(encryptedFilePath);
    // Removing a file that is already gone, or giving no path, must not fail.
    await service.cleanupFile(encryptedFilePath);
    await service.cleanupFile();
    expect(await fileSystem.sizeOf(encryptedFilePath)).toBeUndefined();
  });
});
