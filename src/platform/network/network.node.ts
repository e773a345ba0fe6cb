import type { Network } from './network.types';

let reachable = true;
const listeners = new Set<(reachable: boolean) => void>();

/** Tests walk into a tunnel with `goes`. */
export const network: Network & { goes(next: 'online' | 'offline'): void } = {
  isReachable: () => reachable,
  onChange(listener) {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
  goes(next) {
    reachable = next === 'online';
    for (const listener of listeners) listener(reachable);
  },
};
