/*
 * Renders RTEParser in a real browser and reads the resulting DOM: computed colours, text content,
 * element counts and link targets. The first test rerenders one mounted component with ever harder
 * texts, so it also covers the change from one text to the next. The second checks which words
 * become links.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Kit } from '../../../../test/kit';
import { RTEParser } from './RTEParser';

test('mentions stand out, and a text full of them builds no more than a screen can bear', async () => {
  const { rerender, container } = await render(<RTEParser text="Hi @[ann ](u1)!" />, { wrapper: Kit });
  await expect.element(page.getByText('Hi @ann !')).toBeVisible();
  const color = (words: string) => getComputedStyle(page.getByText(words, { exact: true }).element()).color;
  expect(color('@ann')).not.toBe(color('Hi @ann !'));

  // Each repeat is 8 characters, so this text has 100,000. The first 200 mentions and the blanks
  // after them fill the 400 pieces that may carry marks; the rest joins one plain piece, which
  // keeps the elements under 500.
  await rerender(<RTEParser text={'@[x](y) '.repeat(12_500)} />);
  expect(container.textContent).toContain('@x '.repeat(12_500).trim());
  expect(container.querySelectorAll('*').length).toBeLessThan(500);
  await rerender(<RTEParser text={'@[x](y) '.repeat(12_500)} numberOfLines={1} />);
  expect(container.textContent?.length).toBeLessThan(1000);
  // A text of blanks alone yields no pieces, so the component renders nothing at all.
  await rerender(<RTEParser text={' \n '} />);
  expect(container.textContent).toBe('');
});

test('an address can be pressed, wherever it leads, but not the sign behind it', async () => {
  await render(
    <RTEParser opensLinks text="See https://garden.example:8443/wiki, http://nas.local/photos (or www.a.org). c.org ida@lake.example!" />,
    {
      wrapper: Kit,
    },
  );
  const links = page.getByRole('link').elements();
  expect(links.map((link) => link.getAttribute('href'))).toEqual([
    'https://garden.example:8443/wiki',
    'http://nas.local/photos',
    'https://www.a.org',
    'mailto:ida@lake.example',
  ]);
});
