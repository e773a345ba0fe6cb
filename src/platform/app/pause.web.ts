import { wait } from '../basics/clock';
import { appState } from './app-state';
import type { Pause } from './pause-worker.web';
import { workerOrders } from './worker-orders.web';

const order = workerOrders<Pause, void>(() => new Worker(new URL('./pause-worker.web', import.meta.url)));

/** For steps of long work. Browsers make a second of a hidden page's short waits, and later a minute, but leave those of workers alone. */
export const pause = (ms: number): Promise<void> => (appState.current() === 'background' ? order({ ms }).catch(() => wait(ms)) : wait(ms));
