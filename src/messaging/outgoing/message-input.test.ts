import { expect, test } from 'vitest';
import type { ForwardContext } from '@/chat/forward-context';
import { acknowledgedFields, getChannelErrorCode, mergeLocalMessageWithAck } from './acknowledgement';
import { newMessage, type SendMessageInput } from './message-input';

const writer = { userId: 'me', deviceId: 'phone' };
const written = (input: Partial<SendMessageInput>, forwarded?: ForwardContext) =>
  newMessage({ conversationId: 'c', type: 'text', ...input }, writer, undefined, forwarded);

test.each<[string, Partial<SendMessageInput>, object]>([
  ['blanks are no text', { content: ' \n ' }, { content: null, replyMediaIndex: -1, replyMedia: [], metadata: {} }],
  [
    'a reply to the first picture of a message',
    {
      content: 'nice',
      replyInfo: {
        replyToMessageId: 'm1',
        replyPreview: '',
        replyMediaIndex: 0,
        replyMedia: [
          { id: 'a', name: 'a.jpg', type: 'image/jpeg', size: 1, url: 'file:///private/a.jpg' },
          { id: 'b', name: 'b.gif', type: 'image/gif', size: 1, url: 'https://gifs.example/b.gif', metadata: { isGif: true } },
        ],
      },
    },
    { replyToMessageId: 'm1', replyPreview: null, replyMediaIndex: 0, replyMedia: [{ url: '' }, { url: 'https://gifs.example/b.gif' }] },
  ],
  [
    'what only the composer needs is not stored',
    { metadata: { composerKey: 'c', isMultiSend: true, messageMetadata: { hasSharedContent: true } } },
    { metadata: { hasSharedContent: true } },
  ],
  [
    'attachments',
    {
      type: 'media',
      media: [
        { id: 'x', name: 'Beach.JPG', type: 'image/jpeg', size: 9, status: 'pending', metadata: { width: 4 } },
        { id: 'y', name: 'clip', type: 'video/mp4', size: 0 },
      ],
    },
    {
      media: [
        { status: 'pending', metadata: { width: 4, clientId: 'x', stableFileName: 'x.jpg' } },
        { metadata: { clientId: 'y', stableFileName: 'y.mp4' } },
      ],
    },
  ],
])('%s', (_, input, expected) => {
  expect(written(input)).toMatchObject({ status: 'sending', senderId: 'me', senderDeviceId: 'phone', ...expected });
});

test('a forwarded text is taken over unchanged and counted, and goes out also when its composer has forgotten it', () => {
  const input = { content: ' as handed over ', metadata: { composerKey: 'c', isForward: true } };
  const message = written(input, { type: 'text', content: ' as it was ', media: [], forwardCount: 3 });
  expect(message).toMatchObject({ content: ' as it was ', forwardCount: 3, media: [], metadata: {} });
  expect(written(input)).toMatchObject({ content: 'as handed over', forwardCount: 1 });
});

test('messages of one moment keep their order', () => {
  const ids = Array.from({ length: 500 }, () => written({ content: 'quick' }).id);
  expect([...ids].sort()).toEqual(ids);
});

test("the server's record of a message says how far it has come and when, never what was written", () => {
  const local = {
    id: 'm',
    conversationId: 'c',
    content: 'mine',
    mentions: [],
    createdAt: '2030-01-01T10:00:00Z',
    status: 'sending' as const,
  };
  const record = {
    id: 'x',
    conversationId: 'x',
    content: 'theirs',
    type: 'media',
    senderId: 'x',
    editHistory: [],
    deletedAt: '2030-01-02',
  };
  const known = { status: 'delivered', createdAt: '2030-01-01T10:00:01Z', deliveredAt: '2030-01-01T10:00:02Z' };
  expect(mergeLocalMessageWithAck(local, { ...record, ...known })).toEqual({ ...local, ...known });
  expect(acknowledgedFields({ status: 'failed', createdAt: 'soon', readAt: 7 })).toEqual({});
  expect(acknowledgedFields(undefined)).toEqual({});
});

test.each([
  [{ code: 'A', error_code: 'B', reason: 'C' }, 'A'],
  [{ error_code: 'B', reason: 'C' }, 'B'],
  [{ errorCode: 'B' }, 'B'],
  [{ reason: 'UNAUTHORIZED' }, 'UNAUTHORIZED'],
  [{ reason: { field: 'id' } }, undefined],
  ['gone', undefined],
])('the code of the refusal %j is %j', (reply, code) => {
  expect(getChannelErrorCode(reply)).toBe(code);
});
