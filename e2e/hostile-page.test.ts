import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, test } from 'vitest';
import { archives } from '@/platform/sealed/archive';
import { open, write } from './talk';
import { openWorld } from './world';

test('no page can show the app in a frame, and a backup file runs nothing and deletes nothing', async () => {
  const world = await openWorld();
  const folder = await mkdtemp(join(tmpdir(), 'mivra-backup-'));
  const trap = createServer((_, answer) => answer.setHeader('content-type', 'text/html').end(`<iframe src="${world.address}"></iframe>`));
  await new Promise<void>((done) => trap.listen(0, '127.0.0.1', done));
  try {
    const { page, context, problems } = await world.enter('Mara');
    const press = (name: string | RegExp) => page.getByRole('button', { name }).last().click();
    await open(page, 'Jonas');
    await write(page, 'marzipan');
    await page.getByRole('article', { name: /marzipan.*sent/ }).waitFor();

    const shop = await context.newPage();
    await shop.goto(`http://127.0.0.1:${(trap.address() as AddressInfo).port}`);
    await shop.frameLocator('iframe').getByText('Mivra opens only in a window of its own.').waitFor();
    await shop.close();

    await press('Back');
    await page.getByRole('tab', { name: 'You' }).click();
    for (const name of ['Settings', /^Data and storage/, /^Cloud Backup & Storage/, 'Export backup']) await press(name);
    const saving = page.waitForEvent('download');
    await press('Export');
    const [real, hostile, database] = ['real.zip', 'hostile.zip', 'db'].map((name) => join(folder, name)) as [string, string, string];
    await (await saving).saveAs(real);
    await archives.unpack(real, [{ name: 'db', path: database }]);
    const file = new Sqlite(database).unsafeMode();
    file.exec(`DROP TABLE ps_data_local__messages;
      CREATE VIEW rows AS SELECT 1 AS n, 'x' AS id, json_object('content', powersync_clear(1)) AS data;
      CREATE VIRTUAL TABLE ps_data_local__messages USING fts5(id, data, content = 'rows', content_rowid = 'n');
      PRAGMA writable_schema = ON;
      UPDATE sqlite_master SET sql = replace(sql, 'CREATE VIRTUAL', 'CREATE  VIRTUAL')`);
    file.close();
    await archives.pack(hostile, [{ name: 'db', path: database }]);

    for (const [path, outcome] of [
      [hostile, 'Restore Failed'],
      [real, 'Restore Complete'],
    ] as const) {
      await press('Import backup');
      const choosing = page.waitForEvent('filechooser');
      await press('Import');
      await (await choosing).setFiles(path);
      await page.getByText(outcome, { exact: true }).waitFor();
      await press('OK');
    }
    await page.goto(world.address);
    await open(page, 'Jonas');
    await page.getByRole('article', { name: /marzipan/ }).waitFor();
    expect(problems).toEqual([]);
  } finally {
    trap.closeAllConnections();
    trap.close();
    await world.close();
    await rm(folder, { recursive: true });
  }
}, 120_000);
