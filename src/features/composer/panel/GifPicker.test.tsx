/*
 * Runs the GIF picker in a real browser against a replaced `fetch`, so that the tests decide what
 * is answered and when. The first test holds answers back and gives them in the wrong order, to
 * see that only the newest question counts. The second fills page after page and walks the grid by
 * keyboard, to see that focus survives recycled rows and that the grid is a single Tab stop.
 */
import { View } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { GifItem } from '@/chat/message-input-handle';
import { settings } from '@/platform/basics/settings';
import { Kit } from '../../../../test/kit';
import { GifPicker } from './GifPicker';

afterEach(() => vi.unstubAllGlobals());

/**
 * The fixed height lets only a few rows show, so the list has to scroll and recycle. The button
 * behind it is where Tab must land after the grid.
 */
const open = (onSelectGif: (gif: GifItem) => void) =>
  render(
    <>
      <View style={{ height: 400 }}>
        <GifPicker onSelectGif={onSelectGif} onInputFocus={() => {}} />
      </View>
      <button type="button">After</button>
    </>,
    { wrapper: Kit },
  );
/**
 * Leaves out `dims`, `duration` and `preview`, so the expected item further down shows the
 * fallbacks: 200 by 200, 3 seconds, and the GIF's own address as preview.
 */
const answer = (titles: string[]) =>
  Response.json({
    results: titles.map((title) => ({ id: title, content_description: title, media_formats: { tinygif: { url: 'data:,' } } })),
  });

test('the newest question is answered, also when an older answer comes later', async () => {
  settings.gifUrl = 'https://gifs.example';
  const asked: string[] = [];
  // Keeps the function that answers each question, so that a request stays open until the test
  // calls it.
  const answers = new Map<string, (titles: string[]) => void>();
  vi.stubGlobal('fetch', (address: string) => {
    const url = new URL(address);
    // A search is known by its `q`; the opening request has none and goes by its path, 'featured'.
    const question = url.searchParams.get('q') ?? url.pathname.slice(1);
    asked.push(question);
    return new Promise((done) => {
      answers.set(question, (titles) => done(answer(titles)));
    });
  });
  const picked = vi.fn<(gif: GifItem) => void>();
  await open(picked);
  const field = page.getByRole('textbox', { name: 'Search for GIFs' });
  await field.fill('cat');
  // Waits until 'cat' was really asked. Typing 'dog' within the picker's pause would cancel that
  // timer, and there would be no older answer to come late.
  await expect.poll(() => asked).toEqual(['featured', 'cat']);
  await field.fill('dog');
  await expect.poll(() => asked).toEqual(['featured', 'cat', 'dog']);
  answers.get('dog')?.(['a dog']);
  await expect.element(page.getByRole('button', { name: 'GIF: a dog' })).toBeVisible();
  // By now the picker's counter is at 3, while these answers belong to questions 2 and 1, so both
  // must be dropped.
  answers.get('cat')?.(['a cat']);
  answers.get('featured')?.(['a star']);
  await page.getByRole('button', { name: 'GIF: a dog' }).click();
  expect(picked.mock.calls).toEqual([
    [{ id: 'a dog', url: 'data:,', previewUrl: 'data:,', title: 'a dog', width: 200, height: 200, duration: 3 }],
  ]);
  await expect.element(page.getByRole('button', { name: 'GIF: a cat' })).not.toBeInTheDocument();

  await field.fill('xyz');
  await expect.poll(() => asked.at(-1)).toBe('xyz');
  answers.get('xyz')?.([]);
  await expect.element(page.getByText('No GIFs found for your search')).toBeVisible();
});

test('however many GIFs come, the keyboard goes through them by arrows and past them with one Tab', async () => {
  settings.gifUrl = 'https://gifs.example';
  vi.stubGlobal('fetch', async (address: string) => {
    // The opening request carries no `pos`; `Number(null)` is 0, so the titles start at 0 and run
    // on through the later pages.
    const first = Number(new URL(address).searchParams.get('pos'));
    return answer(Array.from({ length: 20 }, (_, n) => `${first + n}`));
  });
  await open(() => {});
  // Without `exact`, 'GIF: 1' would also match 'GIF: 10'.
  const gif = (n: number) => page.getByRole('button', { name: `GIF: ${n}`, exact: true });
  await expect.element(gif(0)).toBeVisible();
  await page.getByRole('textbox', { name: 'Search for GIFs' }).click();
  await userEvent.keyboard('{Tab}');
  await expect.element(gif(0)).toHaveFocus();
  await userEvent.keyboard('{ArrowRight}');
  // Far enough that the list uses its first rows again.
  for (let n = 1; n < 61; n += 2) {
    await expect.element(gif(n)).toHaveFocus();
    await userEvent.keyboard('{ArrowDown}');
  }
  // The loop checks 1, 3, and so on to 59, and its last ArrowDown leaves the focus on 61, so two
  // steps left lead to 59. Number 61 lies on the fourth page of 20, so loading more is tested
  // along the way.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}');
  await expect.element(gif(59)).toHaveFocus();
  await userEvent.keyboard('{Tab}');
  await expect.element(page.getByRole('button', { name: 'After' })).toHaveFocus();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(gif(59)).toHaveFocus();

  // Who moves on by mouse comes in at what they see.
  await page.getByRole('button', { name: 'After' }).click();
  // Scrolls without moving focus, so the Tab stop has to follow what is visible and not the GIF
  // that was focused last.
  await userEvent.wheel(gif(59), { delta: { y: -9999 } });
  await expect.element(gif(0)).toBeInViewport();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(gif(0)).toHaveFocus();
});
