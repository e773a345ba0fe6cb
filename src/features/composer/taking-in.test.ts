import { expect, it, vi } from 'vitest';
import { createChatStore } from '@/chat/store/chat-store';
import type { PickedFile } from '@/messaging/media/media-picking';
import { alerts } from '@/platform/system/alerts';
import { addMade, takeIn } from './taking-in';

const made = (id: string) => ({ id, name: `${id}.txt`, type: 'text/plain', size: 1, url: '' });
const chosen = (count: number, prefix: string): PickedFile[] =>
  Array.from({ length: count }, (_, at) => ({ item: made(`${prefix}${at}`), take: async () => made('taken') }));

it('what a message can’t take along is refused when it is chosen, and the person reads how much that is', () => {
  const store = createChatStore();
  const composer = { store, key: 'chat' };
  const count = () => store.getState().getComposerMedia('chat').length;
  const said = vi.spyOn(alerts, 'show').mockImplementation(() => {});
  takeIn(composer, chosen(98, 'a'), '');
  expect(said).not.toHaveBeenCalled();
  takeIn(composer, chosen(7, 'b'), '');
  expect([count(), store.getState().getComposerMedia('chat').at(-1)?.id]).toEqual([100, 'b1']);
  expect(said.mock.lastCall?.[1]).toMatch(/100 attachments.* 5 /);
  addMade(composer, [made('shared')]);
  expect(count()).toBe(100);
  expect(said).toHaveBeenCalledTimes(2);
});
