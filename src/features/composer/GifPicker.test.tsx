/*
 * Checks in a browser that the picker shows the results of its latest search, whatever order the
 * answers come in. The stubbed `fetch` notes each question in `asked` and keeps its resolver in
 * `answers`, so the test itself decides when a reply arrives.
 */
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { settings } from '@/platform/settings';
import { Kit } from '../../../test/kit';
import { GifPicker } from './GifPicker';
import type { GifItem } from './gif-service';

afterEach(() => vi.unstubAllGlobals());

test('the newest question is answered, also when an older answer comes later', async () => {
  settings.gifUrl = 'https://gifs.example';
  const asked: string[] = [];
  const answers = new Map<string, (titles: string[]) => void>();
  vi.stubGlobal('fetch', (address: string) => {
    const url = new URL(address);
    // A search carries `q`; a request without it is known by its path, so `/featured` is noted as
    // `featured`.
    const question = url.searchParams.get('q') ?? url.pathname.slice(1);
    asked.push(question);
    return new Promise((done) => {
      answers.set(question, (titles) => {
        const results = titles.map((title) => ({ id: title, content_description: title, media_formats: { tinygif: { url: 'data:,' } } }));
        done(Response.json({ results }));
      });
    });
  });
  const picked = vi.fn<(gif: GifItem) => void>();
  await render(
    <SafeAreaProvider>
      <GifPicker onSelectGif={picked} onInputFocus={() => {}} />
    </SafeAreaProvider>,
    { wrapper: Kit },
  );
  const field = page.getByRole('textbox', { name: 'Search for GIFs' });
  await field.fill('cat');
  // Waiting here makes sure that the request is open before the next text is typed.
  await expect.poll(() => asked).toEqual(['featured', 'cat']);
  await field.fill('dog');
  await expect.poll(() => asked).toEqual(['featured', 'cat', 'dog']);
  answers.get('dog')?.(['a dog']);
  await expect.element(page.getByRole('button', { name: 'GIF: a dog' })).toBeVisible();
  // If either late answer were drawn, it would replace the dog and the click below would find
  // nothing.
  answers.get('cat')?.(['a cat']);
  answers.get('featured')?.(['a star']);
  await page.getByRole('button', { name: 'GIF: a dog' }).click();
  // The reply holds neither size, duration nor a second address, so these are the values filled in
  // for a GIF without them.
  expect(picked.mock.calls).toEqual([
    [{ id: 'a dog', url: 'data:,', previewUrl: 'data:,', title: 'a dog', width: 200, height: 200, duration: 3 }],
  ]);
  await expect.element(page.getByRole('button', { name: 'GIF: a cat' })).not.toBeInTheDocument();

  await field.fill('xyz');
  await expect.poll(() => asked.at(-1)).toBe('xyz');
  answers.get('xyz')?.([]);
  await expect.element(page.getByText('No GIFs found for your search')).toBeVisible();
});
