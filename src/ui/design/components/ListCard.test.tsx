/*
 * Renders a list row with a switch in a real browser and checks that the switch shows the caller's
 * value and that its taps don't count as taps on the row.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Kit } from '../../../../test/kit';
import ListCard from './ListCard';

test('a row’s switch changes only with its caller, and leaves the row alone', async () => {
  const onPress = vi.fn();
  const asked = vi.fn();
  // With `isKept` false it hears of the change but doesn't store it, so the switch has to stay
  // off.
  const Row = ({ isKept }: { isKept: boolean }) => {
    const [value, setValue] = useState(false);
    return (
      <ListCard
        title="Notifications"
        showToggle
        toggleValue={value}
        onToggleChange={(next) => {
          asked(next);
          if (isKept) setValue(next);
        }}
        handlePressListCard={onPress}
      />
    );
  };
  const { rerender } = await render(<Row isKept={false} />, { wrapper: Kit });
  const toggle = page.getByRole('switch', { name: 'Notifications' });
  await toggle.click();
  await expect.element(toggle).not.toBeChecked();
  // The same component is rendered again, so its state lives on, still false.
  await rerender(<Row isKept />);
  await toggle.click();
  await expect.element(toggle).toBeChecked();
  // Both taps ask for true, because the first one was never stored.
  expect(asked.mock.calls).toEqual([[true], [true]]);
  expect(onPress).not.toHaveBeenCalled();
  // A tap on the title, outside of the switch, does reach the row.
  await page.getByText('Notifications').click();
  expect(onPress).toHaveBeenCalledOnce();
});
