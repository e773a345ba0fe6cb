/*
 * Runs the presence handlers against a fake topic that merely keeps them by event name, and
 * compares the whole list after each payload. One store lives through all the steps, so moving or
 * dropping one changes what the later ones have to expect.
 */
import { expect, test } from 'vitest';
import type { Topic } from '@/line/topic-registry';
import { clock } from '@/platform/basics/clock';
import { createPresenceStore, followPresence } from './presence';

test('the list of people follows what the server says of them', () => {
  const now = new Date('2024-05-01T10:00:00Z');
  // The clock stands still, so that times stamped by the handlers equal `now` exactly.
  clock.now = () => now.getTime();
  const handlers: Record<string, (payload: unknown) => void> = {};
  const topic = {
    on: (event: string, handler: (payload: unknown) => void) => Object.assign(handlers, { [event]: handler }),
    onJoin: () => {},
  };
  const store = createPresenceStore();
  const end = followPresence(topic as unknown as Topic, store);
  const people = () => Object.fromEntries([...store.getState().presences].map(([id, { status, lastSeen }]) => [id, [status, lastSeen]]));
  const [early, late] = ['2024-04-01T10:00:00Z', '2024-04-02T10:00:00Z'].map((time) => new Date(time));

  // Bob's meta is a single object without status or time, which makes him online now, while cid
  // has no meta and is left out. Eve's joining lacks a friendId and changes nothing, so her
  // leaving and her going offline find no entry either.
  const steps: [event: string, payload: unknown, after: object][] = [
    [
      'presence_state',
      { ann: { metas: [{ status: 'away', onlineAt: early?.toISOString() }] }, bob: { metas: {} }, cid: {} },
      { ann: ['away', early], bob: ['online', now] },
    ],
    [
      'presence_state',
      { dan: { metas: [{ onlineAt: late?.getTime() }] } },
      { ann: ['away', early], bob: ['online', now], dan: ['online', late] },
    ],
    ['presence_diff', { joins: { eve: { metas: [{}] } } }, { ann: ['away', early], bob: ['online', now], dan: ['online', late] }],
    [
      'presence_diff',
      { friendId: 'ann', leaves: { ann: {}, eve: {} } },
      { ann: ['offline', now], bob: ['online', now], dan: ['online', late] },
    ],
    ['user_status_changed', { userId: 'eve', status: 'offline' }, { ann: ['offline', now], bob: ['online', now], dan: ['online', late] }],
    ['user_status_changed', { userId: 'dan', status: 'busy' }, { ann: ['offline', now], bob: ['online', now], dan: ['busy', late] }],
  ];
  for (const [event, payload, after] of steps) {
    handlers[event]?.(payload);
    expect(people()).toEqual(after);
  }
  end();
  expect(people()).toEqual({});
});
