/*
 * Picks files in the composer as a person would: it writes them to a temporary folder, hands their
 * paths to the file chooser and waits until the composer has taken them in.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright';
import type { Made } from './made-files';

/** Puts files into the composer, by the option of its sheet. */
export async function attach(page: Page, option: string, files: Made[]) {
  const removing = page.getByRole('button', { name: /^(Remove|Delete)/ });
  const before = await removing.count();
  await page.getByRole('button', { name: 'Add attachment' }).click();
  // Awaited later but begun before the click, which would otherwise open the chooser unheard.
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: option }).click();
  const folder = await mkdtemp(join(tmpdir(), 'mivra-picked-'));
  const paths = files.map(({ name }) => join(folder, name));
  await Promise.all(files.map(({ buffer }, at) => writeFile(paths[at] as string, buffer)));
  await (await chooser).setFiles(paths);
  // Each file brings a button to remove it. With 2 there before and 3 added, it waits for index 4,
  // the fifth.
  await removing.nth(before + files.length - 1).waitFor();
  // What is being taken in is still being read.
  await page
    .getByRole('progressbar', { name: /^Adding/ })
    .first()
    .waitFor({ state: 'hidden' });
  await rm(folder, { recursive: true });
}
