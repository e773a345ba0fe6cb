/*
 * Renders icons in a browser and reads the width and the fill from the resulting `svg`, with
 * `null` standing for no drawing. It covers names with and without a drawing, then the rules for
 * size and colour.
 */
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Kit } from '../../../../test/kit';
import { AppIconComponent, type AppIconName } from './AppIconComponent';
import { icons } from './icons';

test('every name of the icon table has a drawing, others draw nothing', async () => {
  const drawn = async ({ name, ...look }: { name: string; size?: number; color?: string }) => {
    const { container, unmount } = await render(<AppIconComponent name={name as AppIconName} {...look} />, { wrapper: Kit });
    const svg = container.querySelector('svg');
    // Read before the unmount, since an element outside the document has no computed style.
    const shown = svg && { size: svg.getAttribute('width'), fill: getComputedStyle(svg.querySelector('path') as Element).fill };
    await unmount();
    return shown;
  };
  const others = ['camera', 'video', 'image', 'file', 'location', 'block', 'flag', 'admin', 'remove_admin', 'remove'];
  // `icons.notification` is in the table but has no drawing, so it is expected among the empty
  // ones below.
  for (const name of [...Object.values(icons).filter((name) => name !== icons.notification), ...others])
    expect(await drawn({ name }), name).toMatchObject({ size: '24' });
  // "constructor" is inherited by every plain object, so a plain lookup in the path table would
  // find something; "Camera" shows that case counts.
  for (const name of [icons.notification, 'messageSending', 'Camera', 'constructor', '']) expect(await drawn({ name }), name).toBeNull();

  // A size of 0 must stay 0 and not fall back to 24.
  expect(await drawn({ name: 'check', size: 0, color: 'rgb(1, 2, 3)' })).toEqual({ size: '0', fill: 'rgb(1, 2, 3)' });
  expect(await drawn({ name: 'leftArrow', color: 'rgb(1, 2, 3)' })).not.toMatchObject({ fill: 'rgb(1, 2, 3)' });
});
