/*
 * Tests two composer parts in the browser: the location button, with permission and position
 * mocked, and the spacer that takes the keyboard's place.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useSharedValue } from '@/platform/motion/motion';
import { keyValue } from '@/platform/storage/key-value';
import { Kit } from '../../../../test/kit';
import MessageComposer from '../MessageComposer';
import type { MessageComposerApi } from '../message-composer-api';

/**
 * Mock factories are moved above the imports, so the value they share has to be hoisted with them.
 */
const place = vi.hoisted(() => ({ latitude: 59.33, longitude: 18.07, timestamp: 0 }));
vi.mock('@/messaging/places/location-permission', () => ({
  LocationPermissionUtil: { checkLocationPermission: async () => ({ status: 'granted', isGranted: true, canAskAgain: false }) },
}));
// Both calls give the same object, so what is sent can be compared with `place` directly.
vi.mock('@/messaging/places/location-service', () => ({
  LocationService: { getCurrentLocation: async () => place, createLocationData: async () => place },
}));
afterEach(() => vi.restoreAllMocks());

test('the place is sent once, and by nobody who has no one to send it to', async () => {
  // The test holds this promise open, so that sending lasts until arrive() is called and the state
  // in between can be looked at.
  const { promise, resolve: arrive } = Promise.withResolvers<void>();
  const sendLocationMessage = vi.fn(() => promise);
  const composer = (conversationCount: number) =>
    ({ composerKey: 'c1', conversationCount, sendLocationMessage }) as unknown as MessageComposerApi;
  const show = (count: number) => (
    <MessageComposer composer={composer(count)}>
      <MessageComposer.LocationButton />
    </MessageComposer>
  );
  const button = page.getByRole('button', { name: 'Share Location' });
  const { rerender } = await render(show(0), { wrapper: Kit });
  // With no conversation to send to, the button can't be pressed at all.
  await expect.element(button).toBeDisabled();
  await rerender(show(1));
  await button.click();
  await page.getByText('Share your current location').click();
  // Polled because the permission and the position are awaited before anything is sent. The nested
  // array stands for exactly one call with one argument.
  await expect.poll(() => sendLocationMessage.mock.calls).toEqual([[place]]);
  // Sending is still under way here, and the button has to stay disabled until the promise
  // resolves.
  await expect.element(button).toBeDisabled();
  arrive();
  await expect.element(button).toBeEnabled();
});

test('the room for emojis is as high as the keyboard was', async () => {
  // Stands in for a keyboard height stored earlier, which is kept as text.
  vi.spyOn(keyValue, 'read').mockResolvedValue('291');
  function Spacers() {
    const [wanted, unwanted] = [useSharedValue(true), useSharedValue(false)];
    return [wanted, unwanted].map((isShown, at) => (
      <li key={at}>
        <MessageComposer.Spacer showEmojiPickerShared={isShown} />
      </li>
    ));
  }
  await render(<Spacers />, { wrapper: Kit });
  const heights = () =>
    page
      .getByRole('listitem')
      .elements()
      .map((row) => row.clientHeight);
  // The stored height is read asynchronously, so the rows are polled until the wanted one has
  // grown to 291. The unwanted one has to stay at 0 with the same height known.
  await expect.poll(heights).toEqual([291, 0]);
});
