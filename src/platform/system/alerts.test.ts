/*
 * Checks which options the phone's `alerts` hands to the system dialog, with `Alert.alert`
 * replaced by a mock.
 */
import { expect, it, vi } from 'vitest';

const phone = vi.hoisted(() => ({ alert: vi.fn() }));
vi.mock('react-native', () => ({ Alert: phone }));

it('on Android a tap beside a question is its "Cancel"; one that needs an answer stays', async () => {
  // The file of the phone itself, which Node would pass over.
  const file = './alerts.ts';
  const { alerts }: typeof import('./alerts') = await import(/* @vite-ignore */ file);
  const [cancel, logout] = [vi.fn(), vi.fn()];
  alerts.show('Confirm Logout', '', [
    { text: 'Cancel', style: 'cancel', onPress: cancel },
    { text: 'Logout', style: 'destructive', onPress: logout },
  ]);
  // The fourth argument of `Alert.alert` holds the options.
  const { cancelable, onDismiss } = phone.alert.mock.lastCall?.[3] ?? {};
  expect(cancelable).toBe(true);
  // Plays the tap beside the dialog: "Cancel" must run once and "Logout" not at all.
  onDismiss();
  expect([cancel, logout].map((press) => press.mock.calls.length)).toEqual([1, 0]);

  alerts.show('Which one?', '', [{ text: 'This' }, { text: 'That' }]);
  // Two buttons, neither of them "cancel", leave no way out, so the dialog can't be dismissed.
  expect(phone.alert.mock.lastCall?.[3]).toMatchObject({ cancelable: false });
});
