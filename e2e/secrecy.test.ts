/*
 * Sends one message between two people in real browsers and then looks for its text wherever it
 * must not be readable. While the pages are open the test inspects each browser's key store, and
 * the console lines of both pages collect in one array. The server's files are read only after the
 * world is closed, and their folder is removed before the expectations on them run.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openWorld, type Person } from './world';

const SECRET = 'the key lies under the blue pot';

/** What the browser shows of its key store to a script in the page. */
const keyStoreOf = ({ page }: Person) =>
  page.evaluate(async () => {
    // Turns an IndexedDB request into a promise. It has to live inside the evaluated function,
    // because that function runs in the page and sees nothing of this module.
    const done = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => Object.assign(request, { onsuccess: () => resolve(request.result), onerror: reject }));
    const db = await done(indexedDB.open('mivra-secrets'));
    const key = await done<CryptoKey>(db.transaction('key').objectStore('key').get('aes'));
    const entries = db.transaction('entries').objectStore('entries');
    const [names, values] = await Promise.all([done(entries.getAllKeys()), done<Record<string, unknown>[]>(entries.getAll())]);
    // The browser rejects the export of a key that was created as not extractable, so the
    // rejection is the good outcome here.
    const taken = await crypto.subtle.exportKey('raw', key).then(
      () => 'taken',
      () => 'refused',
    );
    db.close();
    // Only field names leave the page, sorted so that their order in the record doesn't matter: {
    // sealed, iv } becomes 'iv,sealed'.
    return { names, parts: values.map((value) => Object.keys(value).sort().join()), taken };
  });

test('what two people say stands neither on the server nor in a log, and their keys can be used but not taken', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'mivra-secrecy-'));
  const said: string[] = [];
  const world = await openWorld({ file: join(folder, 'server.db') });
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    for (const { page } of [mara, jonas]) page.on('console', (line) => said.push(line.text()));
    // Amina has no keys yet, and who writes to her is told what that means.
    const notice = mara.page.getByText('Until then the server can read what you write here.').filter({ visible: true });
    await mara.page.getByRole('button', { name: /Amina/ }).click();
    await notice.waitFor();
    await mara.page.getByRole('button', { name: 'Back' }).click();
    await mara.page.getByRole('button', { name: /Jonas/ }).click();
    await mara.page.getByPlaceholder('Message Jonas').fill(SECRET);
    await mara.page.getByPlaceholder('Message Jonas').press('Enter');
    await jonas.page.getByRole('button', { name: new RegExp(`Mara.*${SECRET}`) }).waitFor();
    expect(await notice.count()).toBe(0);

    for (const person of [mara, jonas]) {
      const { names, parts, taken } = await keyStoreOf(person);
      expect(names).toEqual(expect.arrayContaining(['mivra-signal-identity', 'mivra-signal-prekeys', 'mivra-signal-signed-prekey']));
      // The set makes the number of entries irrelevant, but a single record with another field, or
      // an empty store, fails.
      expect(new Set(parts)).toEqual(new Set(['iv,sealed']));
      expect(taken).toBe('refused');
    }
  } finally {
    await world.close();
  }
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const files = entries.map(({ parentPath, name }) => readFileSync(join(parentPath, name)));
  rmSync(folder, { recursive: true });
  // The server knows who talks to whom; that it does proves that the search looks in the right place.
  expect(files.some((file) => file.includes('jonas@mivra.example'))).toBe(true);
  // In base64 the last characters depend on what follows the text. The first 36 stand for 27 whole
  // bytes, 'the key lies under the blue', and stay the same.
  expect(files.some((file) => file.includes(SECRET) || file.includes(Buffer.from(SECRET).toString('base64').slice(0, 36)))).toBe(false);
  expect(said.filter((line) => line.includes(SECRET))).toEqual([]);
}, 90_000);
