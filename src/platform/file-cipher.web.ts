import type { Bytes } from './crypto.types';
import { DigestMismatch, type FileCipher, TAG_BYTES } from './file-cipher.types';
import { fileSystem } from './file-system';
import { fileAt } from './file-system.web';

const WRITTEN_AT_ONCE = 1 << 24;

const sha256 = async (bytes: Bytes) => new Uint8Array(await crypto.subtle.digest('SHA-256', bytes));
const importKey = (key: Bytes, use: 'encrypt' | 'decrypt') => crypto.subtle.importKey('raw', key, 'AES-GCM', false, [use]);
const read = async (path: string) => new Uint8Array(await (await fileAt(path)).arrayBuffer());

async function write(path: string, bytes: Bytes) {
  const file = await fileSystem.create(path);
  try {
    for (let at = 0; at < bytes.length; at += WRITTEN_AT_ONCE) await file.write(bytes.subarray(at, at + WRITTEN_AT_ONCE));
  } catch (failure) {
    await file.discard();
    throw failure;
  }
  await file.close();
}

/** The browser's own cipher takes a file only whole. */
export const fileCipher: FileCipher = {
  async seal(from, to, key, iv) {
    const plain = await read(from);
    const plainSize = plain.length;
    const plainHash = await sha256(plain);
    const sealed = new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await importKey(key, 'encrypt'), plain));
    const digest = await sha256(sealed);
    await write(to, sealed);
    return { plainHash, digest, plainSize, sealedSize: plainSize + TAG_BYTES };
  },
  async open(from, to, key, iv, expected) {
    const sealed = await read(from);
    const digest = await sha256(sealed);
    if (digest.some((byte, at) => byte !== expected[at]) || expected.length !== digest.length) throw new DigestMismatch();
    await write(to, new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, await importKey(key, 'decrypt'), sealed)));
  },
};
