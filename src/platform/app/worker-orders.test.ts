/*
 * Drives workerOrders with fake workers and a fake clock: a test speaks for a worker, lets seconds
 * pass, and then looks at which workers were made, given work and ended. The limit of silence is
 * 15 seconds here.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { NotNow } from '../basics/not-now';
import { type WorkerAnswer, workerOrders } from './worker-orders.web';

type Given = { id: number; name: string };

class FakeWorker {
  static all: FakeWorker[] = [];
  onmessage?: (event: { data: WorkerAnswer<string> }) => void;
  isEnded = false;
  readonly given: Given[] = [];
  constructor() {
    FakeWorker.all.push(this);
  }
  postMessage = (order: Given) => this.given.push(order);
  terminate() {
    this.isEnded = true;
  }
  /**
   * workerOrders numbers the orders itself, so a test names the order and its id is looked up.
   */
  say = (name: string, answer: { progress: number } | { result: string }) =>
    this.onmessage?.({ data: { id: this.given.find((order) => order.name === name)?.id ?? 0, ...answer } });
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  FakeWorker.all = [];
});
afterEach(() => vi.useRealTimers());
const begin = () => workerOrders<{ name: string }, string>(() => new FakeWorker() as unknown as Worker, 15);
const seconds = (count: number) => vi.advanceTimersByTime(count * 1000);

it('a worker that falls silent is replaced and its work begun again; one that gets on may take as long as it likes', async () => {
  const order = begin();
  const shares: number[] = [];
  const [long, lost] = [order({ name: 'long' }, (share) => shares.push(share)), order({ name: 'lost' })];
  const [first] = FakeWorker.all;
  for (const progress of [0.1, 0.2, 0.3]) {
    // Each report sets the silence back to 0, and 14 seconds stay below 15. So 42 seconds pass
    // with one worker, although it says nothing of 'lost'.
    first?.say('long', { progress });
    seconds(14);
  }
  expect([shares, FakeWorker.all.length]).toEqual([[0.1, 0.2, 0.3], 1]);
  first?.say('long', { result: 'done' });
  expect(await long).toBe('done');
  seconds(15);
  const second = FakeWorker.all[1];
  expect([first?.isEnded, second?.given.map(({ name }) => name)]).toEqual([true, ['lost']]);
  second?.say('lost', { result: 'found' });
  expect(await lost).toBe('found');
  // With nothing waiting the watch is stopped, and the worker ends after 10 idle seconds.
  seconds(60);
  expect([FakeWorker.all.length, second?.isEnded]).toEqual([2, true]);
});

it('work that no worker gets done fails as something for later', async () => {
  const end = begin()({ name: 'stuck' }).catch((failure) => failure);
  // A new worker's count starts at 15 - 60 = -45, so each gets 60 silent seconds. The three tries
  // are over after 180, and the promise fails within these 200.
  seconds(200);
  expect(await end).toBeInstanceOf(NotNow);
  expect(FakeWorker.all.map(({ isEnded }) => isEnded)).toEqual([true, true, true]);
});
