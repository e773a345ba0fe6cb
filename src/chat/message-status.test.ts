/*
 * Checks three rules that depend on who takes part in a conversation: how far an own message has
 * come, whether somebody may write, and whether anybody is there to be called. Small factories
 * build participants and receipts around one evening, on which the message is written at minute 1.
 */
import { expect, it } from 'vitest';
import type { ChatConversation, ChatMessage } from './chat-message';
import { hasCompany, mayWrite } from './may-write';
import { type DeliveryStatus, messageStatus } from './message-status';

/**
 * Month 2 is March, as `Date.UTC` counts from 0. All times get the same ISO form, which matters
 * because joining and writing times are compared as strings.
 */
const at = (minute: number) => new Date(Date.UTC(2026, 2, 5, 21, minute)).toISOString();
const readBy = (...people: string[]) => ({ readReceipts: people.map((userId) => ({ userId, readAt: at(10) })) });
/**
 * By default somebody joined at minute 0, before the message, and so counts among its readers.
 */
const person = (userId: string, status = 'active', joinedAt = at(0)) => ({ userId, status, joinedAt });
/**
 * Holds the writer and two readers, so "read" needs receipts of both bo and ada, besides those of
 * active others who were there in time.
 */
const group = (...others: object[]) =>
  ({ type: 'group', participants: [person('me'), person('bo'), person('ada'), ...others] }) as unknown as ChatConversation;
const direct = { type: 'direct' } as ChatConversation;

// Two rows turn on eve. Having left, she is neither waited for nor a substitute for ada, whose
// receipt is missing. Having joined at minute 5, after the message of minute 1, she isn't waited
// for either.
it.each<[string, object, ChatConversation | undefined, DeliveryStatus | null]>([
  ['failed, whoever has read it', { status: 'failed', ...readBy('bo') }, direct, 'failed'],
  ['on its way', { status: 'sending' }, direct, 'sending'],
  ['deleted before it had left', { status: 'sending', deletedAt: at(2) }, direct, null],
  ['"read" without a reader', { status: 'read' }, direct, 'sent'],
  ['on the other device', { status: 'sent', deliveredAt: at(1) }, direct, 'delivered'],
  ['read by the other', { status: 'sent', ...readBy('bo') }, direct, 'read'],
  ['read by some', { deliveredAt: at(1), ...readBy('bo') }, group(), 'delivered'],
  ['read by all', readBy('bo', 'ada'), group(), 'read'],
  ['read by all, one of whom has left', readBy('bo', 'ada', 'eve'), group(person('eve', 'left')), 'read'],
  ['read by somebody who has left, not by all who are here', readBy('bo', 'eve'), group(person('eve', 'left')), 'delivered'],
  ['read by all who were here when it was written', readBy('bo', 'ada'), group(person('eve', 'active', at(5))), 'read'],
  ['read, nobody knows where', readBy('bo'), undefined, null],
])('an own message is %s', (_, more, conversation, status) => {
  const message = { id: 'm', senderId: 'me', conversationId: 'c', createdAt: at(1), ...more } as ChatMessage;
  expect(messageStatus({ message, conversation })).toBe(status);
});

// Rows of three values leave the status out, and it is then active. A group closed to its members
// still lets an admin write, while a direct conversation ignores that switch.
it.each([
  [{ type: 'group', canSendMessages: true }, null, true],
  [{ type: 'group', canSendMessages: false }, null, false],
  [{ type: 'group', canSendMessages: false }, 'Admin', true],
  [{ type: 'direct', canSendMessages: false }, null, true],
  [{ type: 'direct', participants: [{ contact: { isBlocked: true } }] }, null, false],
  [{ type: 'group' }, 'Admin', false, 'left'],
  [{ type: 'group' }, null, false, 'pending'],
  [{ type: 'direct' }, null, false, 'left'],
])('in %o the role %s may write: %s %s', (conversation, name, expected, status = 'active') => {
  const own = { status, conversationRole: name && { name } };
  expect(mayWrite(conversation as ChatConversation, own as never)).toBe(expected);
});

it('nobody can be called who hasn’t answered a request, or has left', () => {
  const pair = (status: string) => ({ type: 'direct', participants: [person('me'), person('bo', status)] }) as unknown as ChatConversation;
  expect(['active', 'pending', 'left'].map((status) => hasCompany(pair(status), 'me'))).toEqual([true, false, false]);
});
