/*
 * Runs the date selector in a real browser and walks through its bounds, the month picker and a
 * choice of day. The steps build on each other: each starts from the month that the one before
 * left on show.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Kit } from '../../../../../test/kit';
import { DateSelector } from './DateSelector';

const button = (name: string) => page.getByRole('button', { name, exact: true });

// The parent owns the selection, so the mark moves only with the rerender that passes the chosen
// day back.
test('the day that is tapped is the day that is marked, within the bounds', async () => {
  const onDateChange = vi.fn();
  const calendar = (selectedDate: Date) => (
    <DateSelector
      selectedDate={selectedDate}
      onDateChange={onDateChange}
      minimumDate={new Date(2024, 1, 10)}
      maximumDate={new Date(2024, 4, 20)}
    />
  );
  const { rerender } = await render(calendar(new Date('2024-03-31')), { wrapper: Kit });
  // From 31 March this leads to 29 February, the last day there is. January lies before the
  // minimum's month, so the button is then disabled.
  await button('Previous month').click();
  await expect.element(page.getByText('February 2024')).toBeVisible();
  await expect.element(button('Previous month')).toBeDisabled();
  await expect.element(button('9 February 2024')).toBeDisabled();

  await button('Toggle month picker').click();
  // December 2024 is beyond the maximum, so the picker falls back to 20 May 2024 and the calendar
  // shows May.
  await page.getByRole('radio', { name: 'December' }).click();
  await button('Toggle month picker').click();
  await button('5 May 2024').click();
  expect(onDateChange.mock.calls).toEqual([[new Date('2024-05-05T00:00:00Z')]]);
  await rerender(calendar(new Date('2024-05-05T00:00:00Z')));
  await expect.element(button('5 May 2024')).toHaveAttribute('aria-pressed', 'true');
});
