/*
 * Drives one menu in a browser, first by keyboard and then by pointer, through opening, moving,
 * choosing and closing. The steps build on each other, as each begins with the focus or the closed
 * menu that the one before has left. The spy's calls are compared as a whole list, so a choice
 * that should not have happened would show up too.
 */
import { Text, View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Touchable } from '@/platform/screen/touchable';
import { Kit } from '../../../../test/kit';
import { DropdownTrigger } from './DropdownTrigger';

test('a menu is used by keyboard and by pointer', async () => {
  const done = vi.fn<(what: string) => void>();
  const items = [
    { label: 'Settings', onPress: () => done('settings') },
    { label: 'Verify', onPress: () => done('verify'), disabled: true },
    { label: 'Leave Chat', onPress: () => done('leave'), destructive: true },
  ];
  await render(
    <Kit>
      <View style={{ alignItems: 'flex-end', padding: 16 }}>
        <DropdownTrigger items={items} placement="bottom-right">
          {({ ref, onPress }) => (
            <Touchable ref={ref} onPress={onPress}>
              <Text>Options</Text>
            </Touchable>
          )}
        </DropdownTrigger>
      </View>
    </Kit>,
  );
  const trigger = page.getByRole('button', { name: 'Options' });
  const menu = page.getByRole('menu');
  const item = (name: string) => page.getByRole('menuitem', { name });

  await userEvent.keyboard('{Tab}{Enter}');
  await expect.element(item('Settings')).toHaveFocus();
  // The one that can't be chosen is passed over.
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(item('Leave Chat')).toHaveFocus();
  // The last item is reached, so the focus goes round to the first.
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(item('Settings')).toHaveFocus();
  // Up from the first item goes round to the last, and Enter chooses it.
  await userEvent.keyboard('{ArrowUp}{Enter}');
  await expect.element(menu).not.toBeInTheDocument();
  expect(done.mock.calls).toEqual([['leave']]);
  // The next Enter relies on this: it opens the menu again only because the trigger has the focus.
  await expect.element(trigger).toHaveFocus();

  await userEvent.keyboard('{Enter}');
  await expect.element(menu).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(menu).not.toBeInTheDocument();

  await trigger.click();
  await expect.element(menu).toBeVisible();
  // Polled, as the position may settle only after the menu is visible. With 0 digits the two right
  // edges may differ by less than half a pixel.
  await expect.poll(() => menu.element().getBoundingClientRect().right).toBeCloseTo(trigger.element().getBoundingClientRect().right, 0);
  // It can be reached by now.
  await item('Settings').hover();
  // `force` skips the wait for the item to become enabled, which would never end here. The press
  // closes the menu without a choice.
  await item('Verify').click({ force: true });
  await expect.element(menu).not.toBeInTheDocument();
  await trigger.click();
  await item('Settings').click();
  await expect.element(menu).not.toBeInTheDocument();
  // Neither Escape nor the press on the disabled item has added a call.
  expect(done.mock.calls).toEqual([['leave'], ['settings']]);
});
