import type { Page } from 'playwright';

/** Puts files into the composer, by the option of its sheet, and words beside them. */
export async function attach(page: Page, option: string, paths: string[], words: string) {
  await page.getByRole('button', { name: 'Add attachment' }).click();
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('button', { name: option }).click();
  await (await chooser).setFiles(paths);
  await page
    .getByRole('button', { name: 'Remove' })
    .nth(paths.length - 1)
    .waitFor({ timeout: 300_000 });
  await page
    .getByRole('progressbar', { name: /^Adding/ })
    .first()
    .waitFor({ state: 'detached', timeout: 300_000 });
  await page.getByPlaceholder(/^Message /).fill(words);
}
