/*
 * Checks the order in which the queue hands texts over, and that failures stay with the snapshot
 * they belong to. Fake send functions note each call, and in the first test they resolve only when
 * told to, which makes the moments between handing over and arriving visible.
 */
import { expect, it, vi } from 'vitest';
import type { SendMessageInput } from '@/messaging/outgoing/new-message';
import { createSendQueue } from './send-queue';

const to = (...ids: string[]) => ({ composerKey: ids.join(), conversations: ids.map((id) => ({ id })) });

it('a text is handed over while the last is still under way, but never before all of the last', async () => {
  const handedOver: string[] = [];
  // Holds one resolver per call of `send`, in the order of the calls.
  const arrive: (() => void)[] = [];
  const send = ({ conversationId, content }: SendMessageInput) => {
    handedOver.push(`${content} to ${conversationId}`);
    return new Promise<void>((done) => arrive.push(done));
  };
  const enqueue = createSendQueue();
  const all = Promise.all([
    enqueue({ ...to('a'), text: '1' }, send),
    enqueue({ ...to('a', 'b'), text: '2' }, send),
    enqueue({ ...to('a'), text: '3' }, send),
  ]);
  // Text 1 has a single recipient, so handing it over already frees the queue. Text 2 still has
  // "b" to go and holds back text 3.
  await vi.waitFor(() => expect(handedOver).toEqual(['1 to a', '2 to a']));
  // Index 1 is "2 to a". Its arrival lets "2 to b" go out, and as that is the last recipient, "3
  // to a" follows without waiting for it.
  arrive[1]?.();
  await vi.waitFor(() => expect(handedOver).toEqual(['1 to a', '2 to a', '2 to b', '3 to a']));
  for (const done of arrive) done();
  await all;
});

it.each([
  [['b'], 'Partial success: sent to 2 conversations, failed for 1'],
  [['a', 'b', 'c'], 'Failed to send to all 3 conversations'],
])('what fails for %j keeps nobody else from getting it, and the next text goes on', async (broken, message) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const reached: string[] = [];
  const send = async ({ conversationId, metadata }: SendMessageInput) => {
    if (broken.includes(conversationId)) throw new Error('refused');
    reached.push(conversationId);
    // A mismatch throws inside `send` and would count as a failed conversation, which changes the
    // expected message or list.
    expect(metadata).toEqual({ isMultiSend: true, originalComposerKey: 'a,b,c' });
  };
  const enqueue = createSendQueue();
  const first = enqueue({ ...to('a', 'b', 'c'), text: 'x' }, send);
  const next = enqueue({ ...to('d'), text: 'y' }, async () => void reached.push('next'));
  await expect(first).rejects.toThrow(message);
  await next;
  // With "b" broken this is a, c, next; with all three broken only "next" remains.
  expect(reached).toEqual([...['a', 'b', 'c'].filter((id) => !broken.includes(id)), 'next']);
});
