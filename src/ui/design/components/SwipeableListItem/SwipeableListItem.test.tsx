/*
 * Drives `SwipeableListItem` in a real browser with drags, clicks and keys, and checks where the
 * row stands and which callbacks ran. The `row` helper builds the usual item, whose callbacks all
 * report to the one mock `done`. Positions are measured on the name inside the row, because it
 * moves along with the sliding content. Movements that are animated are polled until they settle.
 */
import { useRef } from 'react';
import { View } from 'react-native';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useListKeys } from '@/platform/focus/group-keys';
import { Kit } from '../../../../../test/kit';
import { QueltText } from '../../typography/QueltText';
import { SwipeableListItem } from './SwipeableListItem';

/**
 * Each callback reports a different string, so one list of calls shows both what ran and in which
 * order.
 */
const done = vi.fn<(what: string) => void>();
// Some tests compare the full list of calls, so calls left over from an earlier test would break
// them.
beforeEach(() => done.mockClear());

/**
 * The right panel is 180 wide: `Pin` gives no width and gets the default of 80, `Archive` asks for
 * 100. The name serves as `rowId` too, so rendering another name counts as recycling the row.
 */
const row = (name: string, isSelection = false) => (
  <SwipeableListItem rowId={name} isSelection={isSelection} onPress={() => done(`open ${name}`)}>
    <SwipeableListItem.SwipeActions readStatus="unread" onToggleReadStatus={() => done('read')} onMute={() => done('mute')} />
    <SwipeableListItem.SwipeRightActions>
      <SwipeableListItem.SwipeRightAction onPress={() => done('pin')}>
        <QueltText>Pin</QueltText>
      </SwipeableListItem.SwipeRightAction>
      <SwipeableListItem.SwipeRightAction width={100} onPress={() => done('archive')}>
        <QueltText>Archive</QueltText>
      </SwipeableListItem.SwipeRightAction>
    </SwipeableListItem.SwipeRightActions>
    <SwipeableListItem.Avatar fallbackName={name} />
    <SwipeableListItem.Content name={name} message="See you" />
  </SwipeableListItem>
);

const shown = (name: string) => page.getByRole('button', { name });
const left = (name: string) => page.getByText(name, { exact: true }).element().getBoundingClientRect().left;
/**
 * The x values are offsets within the row, and y = 40 is about the middle of its height of 77.33.
 * Going from 320 to 40 drags to the left and uncovers the right panel; 60 to 330 uncovers the left
 * one. The steps produce moves in between, as a finger would.
 */
const swipe = (name: string, from: number, to: number) =>
  shown(name).dropTo(shown(name), { sourcePosition: { x: from, y: 40 }, targetPosition: { x: to, y: 40 }, steps: 10 });

test('a swipe uncovers the actions of its side and opens nothing; a tap on the open row closes it', async () => {
  await render(row('Ada'), { wrapper: Kit });
  const closed = left('Ada');
  await swipe('Ada', 320, 40);
  await expect.poll(() => left('Ada')).toBeCloseTo(closed - 180, 0);
  // `onMute` is set, but right actions declared one by one replace those built from the settings.
  await expect.element(page.getByText('Mute')).not.toBeInTheDocument();
  await shown('Archive').click();
  expect(done.mock.calls).toEqual([['archive']]);
  // Polled because the row waits 150 ms after the press before it starts to close.
  await expect.poll(() => left('Ada')).toBeCloseTo(closed, 0);

  await swipe('Ada', 60, 330);
  await expect.poll(() => left('Ada')).toBeCloseTo(closed + 64, 0);
  // Clicks a point of the page, not the row: the content of an open row takes no pointer events,
  // so a click aimed at the row itself would not reach it.
  await userEvent.click(document.body, { position: { x: 300, y: 40 } });
  await expect.poll(() => left('Ada')).toBeCloseTo(closed, 0);
  // Still only the `archive` from above: neither the second swipe nor the tap has run the row's
  // `onPress`.
  expect(done).toHaveBeenCalledTimes(1);
  await swipe('Ada', 60, 330);
  await shown('Unread').click();
  expect(done).toHaveBeenLastCalledWith('read');
  await expect.poll(() => left('Ada')).toBeCloseTo(closed, 0);
  // Once closed, the row has to take presses again.
  await shown('Ada').click();
  expect(done).toHaveBeenLastCalledWith('open Ada');
});

test('an open row that shows something else comes back closed', async () => {
  const { rerender } = await render(row('Ada'), { wrapper: Kit });
  const closed = left('Ada');
  await swipe('Ada', 320, 40);
  await expect.element(shown('Pin')).toBeVisible();
  await rerender(row('Grace'));
  // Read at once, without polling: a recycled row must stand closed right after the render, with
  // no animation to be seen.
  expect(left('Grace')).toBeCloseTo(closed, 0);
  await expect.element(shown('Pin')).not.toBeInTheDocument();
  await shown('Grace').click();
  expect(done).toHaveBeenLastCalledWith('open Grace');
});

test('an open row closes when rows are being selected', async () => {
  const { rerender } = await render(row('Ada'), { wrapper: Kit });
  const closed = left('Ada');
  await swipe('Ada', 320, 40);
  await expect.element(shown('Pin')).toBeVisible();
  // The `rowId` stays the same, so it is the selection, which turns off swiping on both sides,
  // that closes the row. This way is animated, hence the polling.
  await rerender(row('Ada', true));
  await expect.poll(() => left('Ada')).toBeCloseTo(closed, 0);
  await expect.element(page.getByText('Pin')).not.toBeInTheDocument();
});

/**
 * Two rows, so that Tab has somewhere else to go: only then does it mean something that the focus
 * stays inside an open panel.
 */
function List() {
  const list = useRef<View>(null);
  useListKeys(list);
  return (
    <View ref={list}>
      {row('Ada')}
      {row('Grace')}
    </View>
  );
}

test('the arrow keys lead to the actions, Tab from one to the next, Escape leads back', async () => {
  await render(<List />, { wrapper: Kit });
  await userEvent.tab();
  await userEvent.keyboard('{ArrowLeft}');
  await expect.element(shown('Pin')).toHaveFocus();
  await userEvent.tab();
  await expect.element(shown('Archive')).toHaveFocus();
  // From the last action Tab goes round to the first and doesn't leave for the next row.
  await userEvent.tab();
  await expect.element(shown('Pin')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(shown('Ada')).toHaveFocus();
  // Sent straight after Escape, when the row may still be closing; it must open again even then.
  // The left panel opens with the focus on its action, so Enter runs `read`.
  await userEvent.keyboard('{ArrowRight}{Enter}');
  expect(done.mock.calls).toEqual([['read']]);
});

test('rows that are being selected can’t be swiped and show their state', async () => {
  const onSelectChange = vi.fn();
  await render(
    <SwipeableListItem isSelection onSelectChange={onSelectChange}>
      <SwipeableListItem.SwipeActions onMute={() => {}} />
      <SwipeableListItem.Selection />
      <SwipeableListItem.Content name="Ada" isDeleted isTyping />
      <SwipeableListItem.Metadata isPinned pinnedIcon="pin" unreadCount={1500}>
        <SwipeableListItem.Icon>
          <QueltText>own mark</QueltText>
        </SwipeableListItem.Icon>
      </SwipeableListItem.Metadata>
    </SwipeableListItem>,
    { wrapper: Kit },
  );
  // `selected` is left out and so is false, which gives this label and makes the press report
  // true.
  await shown('Select item').click();
  expect(onSelectChange).toHaveBeenCalledExactlyOnceWith(true);
  // The two texts adjoin, so neither the pin nor the count of 1500 stands between them: an own
  // `Icon` takes their place. `isDeleted` also wins over `isTyping`.
  expect(document.body.textContent).toContain('This message was deleted.own mark');
});
