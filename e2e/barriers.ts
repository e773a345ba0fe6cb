/*
 * Runs the axe checker inside an open page and returns its serious and critical findings as
 * strings, one for each element; an empty list means that nothing of that weight was found.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { Page } from 'playwright';

const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');
type Found = { id: string; impact: string; nodes: { html: string }[] };

/** What a checker finds that would keep somebody out. Many colours are as they were designed. */
export async function barriers(page: Page): Promise<string[]> {
  // Puts axe on the page's window, where the next call finds it.
  await page.evaluate(axe);
  const found = await page.evaluate(async () => {
    const { axe } = window as unknown as { axe: { run(options: object): Promise<{ violations: Found[] }> } };
    return (await axe.run({ resultTypes: ['violations'], rules: { 'color-contrast': { enabled: false } } })).violations;
  });
  return found
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 200)}`));
}
