/*
 * Checks in a real browser that `RowGuard` confines a failing row to its own place and draws the
 * row again once its data is good.
 */
import { Text } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { log } from '@/platform/basics/log';
import { Kit } from '../../../../test/kit';
import { RowGuard } from './RowGuard';

/**
 * `toISOString` throws a RangeError for an invalid date, so a NaN time makes this row fail while
 * it renders.
 */
const Row = ({ at }: { at: number }) => <Text>{new Date(at).toISOString()}</Text>;

test('a row that cannot be drawn leaves the others, and comes back once it can', async () => {
  const logged = vi.spyOn(log, 'error').mockImplementation(() => {});
  const list = (times: number[]) =>
    times.map((at, place) => (
      <RowGuard key={place} what="message">
        <Row at={at} />
      </RowGuard>
    ));
  const { rerender } = await render(list([0, Number.NaN]), { wrapper: Kit });
  await expect.element(page.getByText('1970-01-01')).toBeVisible();
  await expect.element(page.getByText('This message can’t be shown.')).toBeVisible();
  expect(logged).toHaveBeenCalledTimes(1);
  // 86,400,000 ms is one day, hence 1970-01-02. The keys are the places, so the guard that caught
  // the error is the one that gets the good row.
  await rerender(list([0, 86_400_000]));
  await expect.element(page.getByText('1970-01-02')).toBeVisible();
});
