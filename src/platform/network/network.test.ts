import { expect, it, vi } from 'vitest';

type State = { isConnected: boolean | null; isInternetReachable: boolean | null };
const phone = vi.hoisted(() => ({ tell: (_: State) => {} }));
vi.mock('@react-native-community/netinfo', () => ({
  default: {
    configure: () => {},
    addEventListener(listener: (state: State) => void) {
      phone.tell = listener;
    },
  },
}));

it('a phone in a network that leads nowhere is offline', async () => {
  // The file of the phone itself, which Node would pass over.
  const path = './network.ts';
  const { network }: typeof import('./network') = await import(/* @vite-ignore */ path);
  const changes: boolean[] = [];
  network.onChange((reachable) => changes.push(reachable));
  phone.tell({ isConnected: true, isInternetReachable: true });
  phone.tell({ isConnected: true, isInternetReachable: false });
  phone.tell({ isConnected: true, isInternetReachable: true });
  phone.tell({ isConnected: false, isInternetReachable: false });
  expect(changes).toEqual([false, true, false]);
  expect(network.isReachable()).toBe(false);
});
