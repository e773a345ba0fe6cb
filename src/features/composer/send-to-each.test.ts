/*
 * Checks that all messages are handed over in one go, that outcomes are counted per conversation,
 * and that a refusal in one doesn't stop the others. The fake send functions record their input
 * and answer at once, except for one recipient who never answers.
 */
import { expect, it, vi } from 'vitest';
import type { SendMessageInput } from '@/messaging/outgoing/message-input';
import type { SendOutcome } from '@/messaging/outgoing/outbox';
import { type SendProgress, sendToEach } from './send-to-each';

const to = (...ids: string[]) => ({ composerKey: ids.join(), conversations: ids.map((id) => ({ id })) });

it('everybody has their messages at once, the forwarded one before the text, and one who never answers holds up nobody', async () => {
  const handedOver: SendMessageInput[] = [];
  const send = (input: SendMessageInput) => {
    handedOver.push(input);
    return input.conversationId === 'silent' ? new Promise<SendOutcome>(() => {}) : Promise.resolve<SendOutcome>('sent');
  };
  const progress: SendProgress[] = [];
  const forwarded = { type: 'text' as const, content: 'look', media: [], forwardCount: 2 };
  // Not awaited, because the silent recipient keeps this promise open for good.
  void sendToEach({ ...to('a', 'silent', 'b'), text: 'nice', forwarded }, send, (now) => progress.push(now));
  // Nothing is awaited before this check, so it passes only if every `send` was called during the
  // call of `sendToEach` itself.
  expect(handedOver.map(({ conversationId, content, metadata }) => [conversationId, content, metadata?.isForward])).toEqual(
    ['a', 'silent', 'b'].flatMap((id) => [
      [id, 'look', true],
      [id, 'nice', undefined],
    ]),
  );
  // Forwarded messages are at the even places, each with its text right after it, and the text
  // must name the forwarded one's id.
  for (const at of [0, 2, 4]) expect(handedOver[at + 1]?.follows).toBe(handedOver[at]?.id);
  // The silent conversation is in none of the three tallies, so they add up to 2 of 3.
  await vi.waitFor(() => expect(progress.at(-1)).toEqual({ count: 3, sent: 2, waiting: 0, failed: 0 }));
});

it.each([
  [['b'], 'Partial success: sent to 2 conversations, failed for 1'],
  [['a', 'b', 'c'], 'Failed to send to all 3 conversations'],
])('what fails for %j keeps nobody else from getting it', async (broken, message) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const reached: string[] = [];
  const send = async ({ conversationId, metadata }: SendMessageInput) => {
    if (broken.includes(conversationId)) throw new Error('refused');
    reached.push(conversationId);
    // Thrown inside `send`, a mismatch would be counted as a failure and show up in the message or
    // in `reached`.
    expect(metadata).toEqual({ isMultiSend: true, originalComposerKey: 'a,b,c' });
    return 'sent' as const;
  };
  await expect(sendToEach({ ...to('a', 'b', 'c'), text: 'x' }, send)).rejects.toThrow(message);
  // The calls are made in the order of the conversations, so with "b" broken the list is exactly
  // a, c.
  expect(reached).toEqual(['a', 'b', 'c'].filter((id) => !broken.includes(id)));
});
