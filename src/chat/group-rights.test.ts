/*
 * Checks which sentence refusalOf gives for attachments and special kinds that a group keeps for
 * its admins, and to whom mayPin allows pinning. Conversations are built with just the fields that
 * these two read, then passed in with 'me' as the sender.
 */
import { expect, it } from 'vitest';
import type { ChatConversation, ChatMedia } from './chat-message';
import { mayPin, refusalOf } from './group-rights';

/**
 * Each right named in `forbidden` becomes a field set to false. The rest stay undefined, which
 * mayInGroup takes as allowed, since it refuses on false alone. A null role makes a plain member.
 */
const group = (role: string | null, ...forbidden: string[]) =>
  ({
    type: 'group',
    name: 'Choir',
    participants: [{ userId: 'me', status: 'active', conversationRole: role && { name: role } }],
    ...Object.fromEntries(forbidden.map((right) => [right, false])),
  }) as unknown as ChatConversation;
const file = (name: string, type = '', metadata = {}) => ({ id: name, name, type, size: 1, metadata }) as ChatMedia;

// Each row pairs a right with a file that needs it. The .PNG row has a type that says nothing, so
// its extension decides, in small letters; the waveform alone makes the .m4a a voice message
// rather than music.
it.each<[string, ChatMedia, string]>([
  ['canSendPhotos', file('a.jpg', 'image/jpeg'), 'photos'],
  ['canSendPhotos', file('picked as a file.PNG', 'application/octet-stream'), 'photos'],
  ['canSendVideoMessages', file('a.mp4', 'video/mp4'), 'videos'],
  ['canSendStickersGifs', file('cat.gif', 'image/gif', { isGif: true }), 'GIFs'],
  ['canSendVoiceMessages', file('a.m4a', 'audio/m4a', { waveform: [1] }), 'voice messages'],
  ['canSendMusic', file('a.mp3', 'audio/mpeg'), 'music'],
  ['canSendFiles', file('a.pdf', 'application/pdf'), 'files'],
])('%s off keeps %o for admins, and nothing else', (right, item, kind) => {
  const refusal = `Only admins can send ${kind} in Choir.`;
  expect(refusalOf([group(null, right)], 'me', [item])).toBe(refusal);
  // With canSendMedia off no attachment passes, yet the sentence still names the file's own kind,
  // because refusalOf reports the right from rightFor.
  expect(refusalOf([group(null, 'canSendMedia')], 'me', [item])).toBe(refusal);
  // Neither conversation may add a sentence: the first has an admin, the second is direct and
  // skipped before its rights are read.
  expect(refusalOf([group('Admin', right), { ...group(null, right), type: 'direct' }], 'me', [item])).toBeUndefined();
  const others = ['canSendPhotos', 'canSendVideoMessages', 'canSendStickersGifs', 'canSendVoiceMessages', 'canSendMusic', 'canSendFiles'];
  // The reverse check: with the five other rights off the file still goes through, so no second
  // right is asked for.
  expect(refusalOf([group(null, ...others.filter((other) => other !== right))], 'me', [item])).toBeUndefined();
});

it('whoever may not write any more sends no place either', () => {
  expect(refusalOf([group(null, 'canSendMessages')], 'me', [], 'location')).toBe('Only admins can send messages in Choir.');
  // canSendMedia is asked per attachment, and a place comes with none, so that group doesn't
  // refuse it.
  expect(refusalOf([group(null, 'canSendMedia'), group('Admin', 'canSendMessages')], 'me', [], 'location')).toBeUndefined();
});

// For a direct conversation mayPin asks only whether the person takes part, so the false
// canPinMessages in the last row changes nothing.
it.each<[string, ChatConversation, boolean]>([
  ['a member where members may', { ...group(null), canPinMessages: true }, true],
  ['a member where only admins may', group(null, 'canPinMessages'), false],
  ['an admin, always', group('Admin', 'canPinMessages'), true],
  ['somebody in a direct conversation, whatever its columns say', { ...group(null, 'canPinMessages'), type: 'direct' }, true],
])('pins are offered only to whom the server lets pin: %s', (_, conversation, isOffered) => {
  expect(mayPin(conversation, 'me')).toBe(isOffered);
});
