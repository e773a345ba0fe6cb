import type { Page } from 'playwright';

/** Opens the conversation of this name. */
export const open = (page: Page, name: string) => page.getByRole('button', { name: new RegExp(name) }).click();

export async function write(page: Page, ...texts: string[]) {
  for (const text of texts) {
    await page.getByPlaceholder(/^Message /).fill(text);
    await page.getByPlaceholder(/^Message /).press('Enter');
  }
}

/** The messages on the screen that begin so, from top to bottom; the list reuses its rows in any order. */
export const read = (page: Page, beginning: string) =>
  page
    .getByText(new RegExp(`^${beginning} \\d+$`))
    .filter({ visible: true })
    .evaluateAll((texts) =>
      texts
        .map((text) => ({ top: text.getBoundingClientRect().top, words: text.textContent }))
        .sort((a, b) => a.top - b.top)
        .map(({ words }) => words),
    );
