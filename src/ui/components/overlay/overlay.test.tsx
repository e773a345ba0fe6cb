/*
 * Runs toasts, modals, action sheets and alerts in a browser, mostly through the operations that
 * the provider hands out. Each test starts with a freshly rendered provider around a small screen,
 * which passes those operations to the variable `overlay` and has one button of its own. Handlers
 * report to the shared mock `done`, so its calls tell what ran, how often and in which order.
 * Where something must not happen, a test first waits long enough for it to show.
 */
import { Text } from 'react-native';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { log } from '@/platform/basics/log';
import { onBack } from '@/platform/screen/back';
import { Touchable } from '@/platform/screen/touchable';
import { alerts } from '@/platform/system/alerts';
import { drag } from '../../../../test/drag';
import { Kit } from '../../../../test/kit';
import { OverlayProvider, useOverlay } from './overlay';

/**
 * Set whenever Screen renders, so it can be used only once the render in `beforeEach` has been
 * awaited.
 */
let overlay: ReturnType<typeof useOverlay>;
const done = vi.fn<(what: string) => void>();

function Screen() {
  overlay = useOverlay();
  // The margin keeps the button clear of the toasts, the first of which rests about 50 pixels from
  // the top.
  return (
    <Touchable style={{ marginTop: 600 }} onPress={() => done('screen')}>
      <Text>Screen</Text>
    </Touchable>
  );
}

const button = (name: string) => page.getByRole('button', { name, exact: true });
const text = (words: string) => page.getByText(words, { exact: true });
const after = (ms: number) => new Promise((go) => setTimeout(go, ms));

// The mock outlives each test, so its calls are cleared before the next one counts them.
beforeEach(async () => {
  done.mockClear();
  await render(
    <Kit>
      <OverlayProvider>
        <Screen />
      </OverlayProvider>
    </Kit>,
  );
});

test('toasts stand one below the other, leave the screen usable and go by themselves', async () => {
  // An empty id counts as missing, so one is made up from the time and a random number, such as
  // toast_1700000000000_0.42. With duration 0 this toast stays until it is clicked below.
  expect(overlay.showOverlay({ type: 'toast', id: '', message: 'First', duration: 0 })).toMatch(/^toast_\d+_0?\.?\d/);
  overlay.showOverlay({ type: 'toast', message: 'Second', duration: 600 });
  await expect.element(text('Second')).toBeVisible();
  expect(text('First').element().getBoundingClientRect().top).toBeLessThan(text('Second').element().getBoundingClientRect().top);
  await button('Screen').click();
  expect(done).toHaveBeenCalledWith('screen');
  await expect.element(text('Second')).not.toBeInTheDocument();
  // A click on a toast without actions dismisses it. One with actions stays, as the drag test
  // shows.
  await text('First').click();
  await expect.element(text('First')).not.toBeInTheDocument();
});

test("a toast's time ends with it and takes no later toast of the same name along", async () => {
  overlay.showOverlay({ type: 'toast', id: 'upload', message: 'Half', duration: 300 });
  await expect.element(text('Half')).toBeVisible();
  overlay.hideOverlay('upload');
  // Same id, but a new key. If the first toast's timer were still running, it would hide by id and
  // take this one along.
  overlay.showOverlay({ type: 'toast', id: 'upload', message: 'Done', duration: 0 });
  // Longer than the 300 ms of the first toast, so a leftover timer would have fired by now.
  await after(500);
  await expect.element(text('Half')).not.toBeInTheDocument();
  await expect.element(text('Done')).toBeVisible();
});

test('a toast comes back from a short drag and leaves with a long one', async () => {
  overlay.showOverlay({ type: 'toast', message: 'Drag me', duration: 0, actions: [{ label: 'Undo', onPress: () => done('undo') }] });
  const toast = page.getByRole('status');
  // Waits until the toast has come to rest, since a drag begun while it still moves would start
  // from the wrong place.
  await expect.poll(() => toast.element().getBoundingClientRect().top).toBeCloseTo(50, 0);
  // Not even a drag that starts on a button presses it.
  await drag(button('Undo').element(), { x: 70, speed: 500 });
  // The toast rests 16 pixels from the left: beyond 20 it has followed the drag, and back at 16 it
  // has returned.
  await expect.poll(() => toast.element().getBoundingClientRect().left).toBeGreaterThan(20);
  await expect.poll(() => toast.element().getBoundingClientRect().left).toBeCloseTo(16, 0);
  await text('Drag me').click();
  // Time for a mistaken dismissal to play its exit before the toast is looked for.
  await after(300);
  await expect.element(toast).toBeVisible();
  // The speed is the same as before, so it is the distance, 200 instead of 70, that makes the
  // toast leave.
  await drag(button('Undo').element(), { x: 200, speed: 500 });
  await expect.element(toast).not.toBeInTheDocument();
  expect(done).not.toHaveBeenCalled();
});

test('Escape closes what lies on top, and reaches the screen last', async () => {
  // Stands in for a screen's own back handler. It is registered before the dialogs, so it must get
  // its turn only when none of them is left.
  const stop = onBack(() => {
    done('screen');
    return true;
  });
  overlay.showOverlay({ type: 'actionSheet', title: 'Sheet', actions: [{ label: 'Retry', onPress: () => done('retry') }] });
  overlay.showOverlay({ type: 'modal', title: 'Modal' });
  await expect.element(text('Modal')).toBeInTheDocument();
  // The sheet covers the modal, although it came first, and has the keyboard.
  await expect.element(button('Retry')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(text('Sheet')).not.toBeInTheDocument();
  await expect.element(text('Modal')).toBeVisible();
  // A modal without actions gets an OK button, and the focus moves there once the sheet above has
  // gone.
  await expect.element(button('OK')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(text('Modal')).not.toBeInTheDocument();
  // The first two presses were used up by the sheet and the modal: neither the screen's handler
  // nor Retry has run.
  expect(done).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(done.mock.calls).toEqual([['screen']]);
  // The handler belongs to no component, so unmounting would not remove it and it would answer
  // Escape in later tests.
  stop();
});

test('an action runs once, at once, and its failure keeps nothing on screen', async () => {
  // Keeps the expected failures out of the output and counts them.
  const logged = vi.spyOn(log, 'error').mockImplementation(() => {});
  overlay.showOverlay({
    type: 'modal',
    title: 'Error',
    actions: [
      {
        label: 'Retry',
        // Reports first and throws afterwards, so a second run would show up as a second call.
        onPress: () => {
          done('retry');
          throw new Error('at once');
        },
      },
    ],
  });
  // The second click meets a modal that is already leaving, where the action must not start again.
  await button('Retry').dblClick();
  await expect.element(text('Error')).not.toBeInTheDocument();
  expect(done.mock.calls).toEqual([['retry']]);

  // The other way to fail: the handler returns normally and its promise is rejected later.
  overlay.showOverlay({
    type: 'actionSheet',
    title: 'Failed',
    actions: [{ label: 'Delete', onPress: () => Promise.reject(new Error('late')), style: 'destructive' }],
  });
  await button('Delete').click();
  await expect.element(text('Failed')).not.toBeInTheDocument();
  // One entry for the error thrown at once and one for the rejected promise.
  expect(logged).toHaveBeenCalledTimes(2);
  logged.mockRestore();
});

test('alerts come one after the other, stay until they are answered, and Escape means "cancel"', async () => {
  // Makes a handler for each answer: press('stay') returns a function that reports "stay".
  const press = (what: string) => () => done(what);
  alerts.show('Leave?', 'Your text is lost.', [
    { text: 'Stay', style: 'cancel', onPress: press('stay') },
    { text: 'Leave', style: 'destructive', onPress: press('leave') },
  ]);
  alerts.show('Which?', undefined, [
    { text: 'This', onPress: press('this') },
    { text: 'That', onPress: press('that') },
  ]);
  // One dialog, by whose name and description a screen reader asks the same.
  await expect.element(page.getByRole('alertdialog', { name: 'Leave?' })).toHaveAccessibleDescription('Your text is lost.');
  // The alert must not sit inside a second element with the role "dialog", which would be
  // announced as well.
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await expect.element(text('Which?')).not.toBeInTheDocument();
  // Empties the provider's own list only. Alerts are kept elsewhere, so the question stays and
  // Escape can still answer it.
  overlay.hideAll();
  await userEvent.keyboard('{Escape}');
  await expect.element(text('Which?')).toBeVisible();
  await expect.element(text('Leave?')).not.toBeInTheDocument();
  // This question has no "cancel" answer and isn't optional, so Escape must leave it open.
  await userEvent.keyboard('{Escape}');
  await after(300);
  await button('That').click();
  await expect.element(text('Which?')).not.toBeInTheDocument();
  expect(done.mock.calls).toEqual([['stay'], ['that']]);

  // One that is optional can be left without an answer.
  alerts.show('Light or dark?', undefined, [{ text: 'Light', onPress: press('light') }, { text: 'Dark' }], { isOptional: true });
  await expect.element(text('Light or dark?')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(text('Light or dark?')).not.toBeInTheDocument();
  // Still the two answers from before: leaving the optional question ran no handler.
  expect(done).toHaveBeenCalledTimes(2);
});
