/*
 * Checks, without a server or a device, how input becomes a message ready to store, and how the
 * server's answer is read and merged into it. The cases for new messages go through `written`,
 * which supplies a fixed writer and a plain text as defaults.
 */
import { expect, test } from 'vitest';
import { acknowledgedFields, getChannelErrorCode, mergeLocalMessageWithAck } from './acknowledgement';
import { newMessage, type SendMessageInput } from './new-message';

const writer = { userId: 'me', deviceId: 'phone' };
const written = (input: Partial<SendMessageInput>, forwarded?: Parameters<typeof newMessage>[2]) =>
  newMessage({ conversationId: 'c', type: 'text', ...input }, writer, forwarded);

// An index of -1 means that no picture is quoted, while 0 is the first one. A quoted file address
// is emptied, a web address stays. 'clip' has no extension, so the one in 'y.mp4' comes from its
// type.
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
  ['a forwarded message whose source is gone', { content: 'again', metadata: { isForward: true } }, { content: 'again', forwardCount: 1 }],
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
  // Compares the named fields only, but arrays have to agree in length.
  expect(written(input)).toMatchObject({ status: 'sending', senderId: 'me', senderDeviceId: 'phone', ...expected });
});

test('a forwarded text is taken over unchanged and counted', () => {
  // Blanks around the text stay, and a count of 3 stays 3: it isn't raised again here.
  const message = written({ content: 'ignored', metadata: { isForward: true } }, { content: ' as it was ', media: [], forwardCount: 3 });
  expect(message).toMatchObject({ content: ' as it was ', forwardCount: 3, media: [] });
});

test('messages of one moment keep their order', () => {
  const ids = Array.from({ length: 500 }, () => written({ content: 'quick' }).id);
  // Sorted as strings, since the outbox compares ids to tell which message is earlier. Many of the
  // 500 share a millisecond, so time alone wouldn't do.
  expect([...ids].sort()).toEqual(ids);
});

test("the server's record replaces what it knows better, never the text that it could not read", () => {
  const local = { id: 'm', content: 'secret', metadata: { a: 1 }, createdAt: 'here' };
  const record = { content: null, metadata: {}, createdAt: 'there' };
  // Either spelling of the version, number or string, marks the record as encrypted: its null
  // content then leaves 'secret' in place. Without a version, null replaces it.
  for (const version of [{ encryptionVersion: 1 }, { encryption_version: '2' }])
    expect(mergeLocalMessageWithAck(local, { ...record, ...version })).toMatchObject({ ...local, createdAt: 'there' });
  expect(mergeLocalMessageWithAck(local, record)).toMatchObject(record);
  expect(acknowledgedFields(undefined)).toEqual({});
});

// The first field present wins, `code` before `error_code` before `reason`. A reason counts only
// as a string, and a reply that is no object has no code.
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
