/*
 * Puts another button in the same corner and clicks each in turn in a real browser: the first
 * click has to go through the hidden jump button, the second has to land on it.
 */
import { Text, View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Touchable } from '@/platform/screen/touchable';
import { Kit } from '../../../../test/kit';
import { JumpToNewest } from './JumpToNewest';

test('the way to the newest message covers what lies beneath it only while it is shown', async () => {
  const pressed = vi.fn<(what: string) => void>();
  const screen = (isShown: boolean) => (
    <View style={{ flex: 1 }}>
      <Touchable onPress={() => pressed('beneath')} style={{ position: 'absolute', right: 0, bottom: 0, padding: 15 }}>
        <Text>!</Text>
      </Touchable>
      <JumpToNewest isShown={isShown} unreadCount={0} onPress={() => pressed('jump')} />
    </View>
  );
  const { rerender } = await render(screen(false), { wrapper: Kit });
  // A browser click needs its target to be topmost at that point, so it fails if the hidden button
  // still catches touches.
  await page.getByRole('button', { name: '!' }).click();
  await rerender(screen(true));
  await page.getByRole('button', { name: 'Newest messages' }).click();
  expect(pressed.mock.calls).toEqual([['beneath'], ['jump']]);
});
