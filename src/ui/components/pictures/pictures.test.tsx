/*
 * Checks in a browser how pictures appear, change and fail. The pictures are inline SVG data, so
 * loading needs no server.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { log } from '@/platform/basics/log';
import { Kit } from '../../../../test/kit';
import { Avatar } from './Avatar';
import { ProgressiveImage } from './ProgressiveImage';

const picture = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>')}`;

test('a picture fades in when it comes, and is there at once when it was shown before', async () => {
  const setLoading = vi.fn<() => void>();
  // Both renders use the same address, which is remembered beyond the unmounting. That is why the
  // second starts at full opacity.
  const image = <ProgressiveImage source={{ uri: picture }} setLoading={setLoading} />;
  const opacity = () => Number(getComputedStyle(document.querySelector('[style*="opacity"]') as Element).opacity);
  const first = await render(image, { wrapper: Kit });
  expect(opacity()).toBe(0);
  await expect.poll(opacity).toBe(1);
  expect(setLoading).toHaveBeenCalledWith(true);
  await first.unmount();
  await render(image, { wrapper: Kit });
  // Read without polling, because even a short fade would be wrong here.
  expect(opacity()).toBe(1);
});

test('a photo whose file moves stays on the screen meanwhile', async () => {
  // One that was found before is there at once.
  const moved = picture.replace('svg%22%20', `svg%22%20id%3D%22at-${Math.floor(performance.now())}%22%20`);
  const shown = () => [...document.querySelectorAll('img')].some(({ src }) => src.startsWith('data:image'));
  const { rerender } = await render(<ProgressiveImage source={{ uri: picture }} isSame />, { wrapper: Kit });
  await expect.poll(shown).toBe(true);
  let wasAway = false;
  // Polling could miss a short gap, so every batch of changes to the page is checked for a moment
  // without a picture.
  const watcher = new MutationObserver(() => {
    wasAway ||= !shown();
  });
  watcher.observe(document.body, { subtree: true, childList: true, attributes: true });
  await rerender(<ProgressiveImage source={{ uri: moved }} isSame />);
  // Exactly one image is left at the end, the one with the new address.
  await expect.poll(() => [...document.querySelectorAll('img')].map(({ src }) => src)).toEqual([moved]);
  expect(wasAway).toBe(false);
  watcher.disconnect();
});

test('initials stand in for a picture that is missing or does not load', async () => {
  // The broken pictures below log errors, which are expected here.
  const logged = vi.spyOn(log, 'error').mockImplementation(() => {});
  const { rerender } = await render(<Avatar source={{ uri: picture }} initial="AB" />, { wrapper: Kit });
  await expect.element(page.getByText('AB')).not.toBeInTheDocument();
  // No picture at all, an empty address, inline data that can't be decoded, and a server path that
  // yields no picture. The first two show initials at once, the others only after loading has
  // failed.
  for (const missing of [{}, { source: { uri: '' } }, { source: { uri: 'data:image/png,broken' } }, { profilePicture: 'data:,none.png' }]) {
    await rerender(<Avatar {...missing} initial="AB" />);
    await expect.element(page.getByText('AB'), { message: JSON.stringify(missing) }).toBeVisible();
    // Returning to a good picture each time shows that an earlier failure doesn't stick to the
    // next picture.
    await rerender(<Avatar source={{ uri: picture }} initial="AB" />);
    await expect.element(page.getByText('AB')).not.toBeInTheDocument();
  }
  logged.mockRestore();
});
