/*
 * Checks that useStoreWhenSeen gathers a covered screen's changes into one draw and lets go of
 * them once the screen is seen, all on one store.
 */
import { expect, it } from 'vitest';
import { render } from 'vitest-browser-react';
import { createStore } from 'zustand';
import { Sight, useStoreWhenSeen } from './sight';

it('a covered screen is drawn once for many changes, and shows the latest at once when it is seen again', async () => {
  const store = createStore<{ news: number }>(() => ({ news: 0 }));
  let drawn = 0;
  function News() {
    drawn++;
    return <output>{useStoreWhenSeen(store, ({ news }) => news)}</output>;
  }
  const screenWith = (isSeen: boolean) => (
    <Sight isSeen={isSeen}>
      <News />
    </Sight>
  );
  const screen = await render(screenWith(false));
  const shown = () => screen.container.textContent;
  // The first render has already counted, so counting starts anew: what follows comes from the
  // store alone.
  drawn = 0;
  for (const news of [1, 2, 3]) store.setState({ news });
  expect([shown(), drawn]).toEqual(['0', 0]);
  await expect.poll(shown).toBe('3');
  expect(drawn).toBe(1);

  store.setState({ news: 4 });
  await screen.rerender(screenWith(true));
  expect(shown()).toBe('4');
  // The wait of 300 ms is shorter than the 1000 ms for which covered changes gather, so a change
  // still held back would fail here.
  store.setState({ news: 5 });
  await expect.poll(shown, { timeout: 300 }).toBe('5');
});
