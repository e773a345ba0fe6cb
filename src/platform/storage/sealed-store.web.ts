import { done } from './indexed-db.web';

/**
 * A store in IndexedDB whose values are encrypted under an AES key that scripts can use but not read out:
 * the browser keeps the key object itself and refuses to export it.
 */
type Sealed = { iv: Uint8Array<ArrayBuffer>; sealed: ArrayBuffer };

export function openSealedStore(name: string) {
  let opened: Promise<{ db: IDBDatabase; key: CryptoKey }> | undefined;

  async function openNow() {
    const request = indexedDB.open(name, 1);
    request.onupgradeneeded = () => {
      request.result.createObjectStore('entries');
      request.result.createObjectStore('key');
    };
    const db = await done(request);
    // Two tabs may start at the same moment: the first stored key wins, the other tab reads it.
    const fresh = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);
    const keys = db.transaction('key', 'readwrite').objectStore('key');
    const known: CryptoKey | undefined = await done(keys.get('aes'));
    if (!known) await done(keys.put(fresh, 'aes'));
    return { db, key: known ?? fresh };
  }
  const open = () => {
    opened ??= openNow().catch((failure) => {
      opened = undefined;
      throw failure;
    });
    return opened;
  };
  const entries = async (mode: IDBTransactionMode) => (await open()).db.transaction('entries', mode).objectStore('entries');

  return {
    async read(id: string): Promise<string | null> {
      const { key } = await open();
      const found: Sealed | undefined = await done((await entries('readonly')).get(id));
      if (!found) return null;
      return new TextDecoder().decode(await crypto.subtle.decrypt({ name: 'AES-GCM', iv: found.iv }, key, found.sealed));
    },
    async write(id: string, value: string) {
      const { key } = await open();
      const iv = crypto.getRandomValues(new Uint8Array(12));
      const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, new TextEncoder().encode(value));
      await done((await entries('readwrite')).put({ iv, sealed } satisfies Sealed, id));
    },
    async remove(id: string) {
      await done((await entries('readwrite')).delete(id));
    },
    async clear() {
      await done((await entries('readwrite')).clear());
    },
  };
}
