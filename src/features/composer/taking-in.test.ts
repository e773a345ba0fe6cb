/*
 * Checks what becomes of chosen files at two moments: when they are put into the composer, where
 * the limit on attachments applies at once, and later, when taking one of them fails. The first
 * test reads the store directly after each call, because places are given before any file is
 * taken. The second must wait, since the complaints are shown together once all files have ended.
 */
import { expect, it, vi } from 'vitest';
import { createChatStore } from '@/chat/store/chat-store';
import type { PickedFile } from '@/messaging/media/media-picking';
import { alerts } from '@/platform/system/alerts';
import { addMade, takeIn } from './taking-in';

const made = (id: string) => ({ id, name: `${id}.txt`, type: 'text/plain', size: 1, url: '' });
const chosen = (count: number, prefix: string): PickedFile[] =>
  Array.from({ length: count }, (_, at) => ({ item: made(`${prefix}${at}`), take: async () => made('taken') }));

const refusal = { title: 'Refused', message: 'It is broken.', complaint: 'Broken:' };

it('what a message can’t take along is refused when it is chosen, and the person reads how much that is', () => {
  const store = createChatStore();
  const composer = { store, key: 'chat' };
  const count = () => store.getState().getComposerMedia('chat').length;
  const said = vi.spyOn(alerts, 'show').mockImplementation(() => {});
  takeIn(composer, chosen(98, 'a'), refusal);
  expect(said).not.toHaveBeenCalled();
  // 98 are in, so there is room for 2 of these 7: b0 and b1 enter, and the alert names the other
  // 5.
  takeIn(composer, chosen(7, 'b'), refusal);
  expect([count(), store.getState().getComposerMedia('chat').at(-1)?.id]).toEqual([100, 'b1']);
  expect(said.mock.lastCall?.[1]).toMatch(/100 attachments.* 5 /);
  addMade(composer, [made('shared')]);
  expect(count()).toBe(100);
  expect(said).toHaveBeenCalledTimes(2);
});

it('a file that can’t be taken leaves the message, and the person reads why, in its own words or in those of its kind', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const store = createChatStore();
  const said = vi.spyOn(alerts, 'show').mockClear();
  // An empty reason makes the alert fall back to the refusal's own message.
  const broken = (id: string, why: string) => ({ item: made(id), take: () => Promise.reject(new Error(why)) });
  takeIn({ store, key: 'chat' }, [broken('a', 'Too large.'), ...chosen(1, 'b'), broken('c', '')], refusal);
  await vi.waitFor(() => expect(said.mock.lastCall).toEqual(['Refused', 'Too large.\nIt is broken.']));
  expect(store.getState().getComposerMedia('chat')).toHaveLength(1);
});
