import { afterEach, expect, test, vi } from 'vitest';
import { cleanIncoming } from '@/chat/clean-incoming';
import type { Message } from '@/data/schema/messages';
import { clock } from '@/platform/basics/clock';
import { E2EError } from './e2e-error';
import { buildMessageFromPlaintextPayload, decryptIncomingEdit, decryptIncomingMessage } from './open-payload';
import {
  createEncryptedEditPayload,
  createEncryptedPayload,
  isEncryptedPayload,
  isOwnSentMessageSync,
  messageToPlaintext,
} from './payload-codec';
import type { EncryptionService, RecipientCiphertext } from './sessions/encryption-service';

afterEach(() => void vi.restoreAllMocks());

const createdAt = '2030-01-01T10:00:00.000Z';
const meta = { id: 'm1', conversationId: 'c1', senderId: 'ann', senderDeviceId: 'phone', createdAt };
const message = (changes: Partial<Message> & { media?: unknown[] | null } = {}) =>
  ({ ...meta, type: 'text', content: 'hello', mentions: [], metadata: {}, forwardCount: 0, ...changes }) as Message & { media?: never };
/** what the other side gets to see */
const travelled = (sent: Message) => buildMessageFromPlaintextPayload(JSON.parse(JSON.stringify(messageToPlaintext(sent))), meta);

let tried: unknown[] = [];
const service = {
  encryptMessage: vi.fn(async (payload) => ({
    senderId: 'ann',
    senderDeviceId: 'phone',
    recipients: [{ userId: 'bob', deviceId: 'b1', ciphertext: JSON.stringify(payload), messageType: 'whisper' }],
  })),
  /** opens what begins as JSON */
  async decryptMessage({ deviceId, ciphertext }: RecipientCiphertext, _sender: string, _device: string, options?: { recover: boolean }) {
    tried.push(deviceId.trim(), options?.recover);
    if (!ciphertext.startsWith('{')) throw new E2EError(`no key for ${ciphertext}`, 'DIRECT_SESSION_RESET_REQUIRED');
    return { payload: JSON.parse(ciphertext) };
  },
} as unknown as EncryptionService;

test('the payload has its members in order and leaves out what has no value', () => {
  const text = (changes: Parameters<typeof message>[0]) => JSON.stringify(messageToPlaintext(message(changes)));
  expect(text({ content: null, mentions: null, replyToMessageId: '', replyMediaIndex: null })).toBe(
    '{"content":"","type":"text","mentions":null,"metadata":{},"conversationId":"c1","id":"m1"}',
  );
  const media = [{ id: 'a', name: 'a.jpg', type: 'image/jpeg', size: 3, metadata: { width: 1 }, url: null, status: 'pending' }];
  const reply = { replyToMessageId: 'r', replyPreview: 'p', replySenderName: 's', replyMedia: [], replyMediaIndex: 0 };
  expect(text({ type: 'media', media, ...reply, locationData: { latitude: 1, longitude: 2, address: '', accuracy: 5 } })).toBe(
    '{"content":"hello","type":"media","mentions":[],"replyTo":"r","replyPreview":"p","replySenderName":"s","replyMedia":[],"replyMediaIndex":0,' +
      '"media":[{"id":"a","name":"a.jpg","url":"","type":"image/jpeg","size":3,"metadata":{"width":1}}],' +
      '"locationData":{"latitude":1,"longitude":2},"metadata":{},"conversationId":"c1","id":"m1"}',
  );
});

test('a message arrives with all its lists, as it was written', () => {
  vi.spyOn(clock, 'now').mockReturnValue(5);
  const media = [{ id: 'a', name: 'a.jpg', type: 'image/jpeg', size: 3, url: null, metadata: null }];
  const reply = { replyToMessageId: 'r', replyPreview: 'p', replySenderName: 's', replyMedia: [{ id: 'x' }], replyMediaIndex: 0 };
  expect(
    travelled(message({ media, ...reply, mentions: [{ id: 'bob' }], locationData: { latitude: 1, longitude: 2, address: 'here' } })),
  ).toMatchObject({
    ...meta,
    ...reply,
    content: 'hello',
    status: 'delivered',
    updatedAt: createdAt,
    mentions: [{ id: 'bob' }],
    locationType: 'static',
    locationData: { latitude: 1, longitude: 2, address: 'here', timestamp: 5 },
    media: [{ id: 'a', messageId: 'm1', conversationId: 'c1', url: '', status: 'uploaded', metadata: {}, createdAt }],
  });
  const bare = { content: 'x', type: 'text' as const };
  expect(buildMessageFromPlaintextPayload(bare, { ...meta, replyToMessageId: 'r', forwardCount: 2 })).toMatchObject({
    replyToMessageId: 'r',
    forwardCount: 2,
    replyMediaIndex: null,
    replyMedia: [],
    media: [],
    mentions: [],
    metadata: {},
    locationData: null,
    locationType: null,
  });
});

test('what only a later version knows is handed on as it came', () => {
  const said = { replyTo: 'r', media: [{ id: 'a', name: 'a.jpg', type: 'image/jpeg', size: 3, url: '', metadata: {} }], choices: ['yes'] };
  const payload = { content: 'Sunday?', type: 'poll' as never, details: { isOpen: true }, metadata: { a: 1 }, ...said, id: 'm1' };
  const stored = cleanIncoming(buildMessageFromPlaintextPayload({ ...payload, writtenBy: { senderId: 'ann' } }, meta));
  const handedOn = messageToPlaintext(stored as Message);
  expect(handedOn).toMatchObject(payload);
  expect(handedOn).not.toHaveProperty('writtenBy');
});

test('envelopes name only what they need; an edit encrypts the whole message with its new text', async () => {
  const { message: plain } = await createEncryptedPayload(service, message(), 'bob');
  expect(Object.keys(plain)).toEqual([
    ...['id', 'conversation_id', 'type', 'encryption_version', 'recipients', 'created_at', 'sender_id', 'sender_device_id'],
  ]);
  const { message: full } = await createEncryptedPayload(service, message({ replyToMessageId: 'r', forwardCount: 1 }), 'bob');
  expect(full).toMatchObject({ reply_to_message_id: 'r', forward_count: 1, encryption_version: 1, sender_device_id: 'phone' });
  const edit = await createEncryptedEditPayload(service, message(), 'bob', { content: 'new', editedAt: createdAt });
  expect(edit.encryptionVersion).toBe(1);
  expect(JSON.parse(edit.recipients[0]?.ciphertext ?? '')).toMatchObject({ content: 'new', type: 'text' });
});

const entry = (userId: string, deviceId: string, ciphertext = 'sealed') => ({ userId, deviceId, ciphertext, messageType: 'whisper' });
const readable = JSON.stringify({ content: 'hello', type: 'text' });
test.each([
  ['its own, spaces aside', [entry('bob', 'b2'), entry('bob', ' b1 ', readable)], 'bob', ['b1', true]],
  ['its own alone, even if that fails', [entry('bob', 'b1'), entry('bob', 'b2', readable)], 'bob', ['b1', true], 'no key for sealed'],
  [
    'those for its user, without recovery',
    [entry('ann', 'a2', readable), entry('bob', 'b2'), entry('bob', 'b3', readable)],
    'bob',
    ['b2', false, 'b3', false],
  ],
  ['all, when the user isn’t told', [entry('ann', 'a2'), entry('bob', 'b3')], undefined, ['a2', false, 'b3', false], 'no key for sealed'],
])('a device tries %s', async (_which, recipients, userId, expected, error?: string) => {
  tried = [];
  const result = await decryptIncomingMessage(service, { ...meta, recipients }, ' b1', userId);
  expect(tried).toEqual(expected);
  if (error) expect(result).toEqual({ success: false, error, errorCode: 'DIRECT_SESSION_RESET_REQUIRED', receivedMessageType: 'whisper' });
  else expect(result).toMatchObject({ success: true, message: { id: 'm1', content: 'hello' }, receivedMessageType: 'whisper' });
});

test('what holds nothing for this device says so', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (const recipients of [[], null, undefined])
    expect(await decryptIncomingMessage(service, { ...meta, recipients }, 'b1', 'bob')).toEqual({
      success: false,
      error: 'No ciphertext for our device (b1)',
    });
  const edit = (deviceId: string) =>
    decryptIncomingEdit(service, { senderId: 'ann', senderDeviceId: 'phone', recipients: [entry('bob', deviceId, readable)] }, 'b1');
  expect(await edit('b1')).toMatchObject({ success: true, content: 'hello' });
  expect(await edit(' b1')).toMatchObject({ success: false, error: 'No ciphertext for our device (b1)' });
  expect(warn).toHaveBeenLastCalledWith('[E2E] Missing edit ciphertext for device b1. sender=ann:phone available=[ b1]');
});

test('a text is read only where it was written for', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const sealed = (place: object) => [entry('bob', 'b1', JSON.stringify({ content: 'hello', type: 'text', ...place }))];
  for (const [place, success] of [
    [{}, true],
    [{ id: 'm1', conversationId: 'c1' }, true],
    [{ id: 'm1', conversationId: 'c2' }, false],
    [{ id: 'm2' }, false],
  ] as const) {
    const envelope = { ...meta, recipients: sealed(place) };
    expect(await decryptIncomingMessage(service, envelope, 'b1'), JSON.stringify(place)).toMatchObject({ success });
    const edit = { ...envelope, recipients: sealed({ ...place, editedAt: createdAt }) };
    expect(await decryptIncomingEdit(service, edit, 'b1'), JSON.stringify(place)).toMatchObject({ success });
  }
});

test('direct messages, and those of the user’s other devices, are known by either form of their names', () => {
  expect([
    isEncryptedPayload({ encryption_version: '1', recipients: [] }),
    isEncryptedPayload({ encryptionVersion: 2, recipients: [] }),
    isEncryptedPayload({ encryptionVersion: 1 }),
  ]).toEqual([true, false, false]);
  expect([
    isOwnSentMessageSync({ senderId: 'ann', senderDeviceId: 'browser' }, 'ann', 'phone'),
    isOwnSentMessageSync({ sender_id: 'ann' }, 'ann', 'phone'),
    isOwnSentMessageSync({ sender_id: 'ann', sender_device_id: 'phone' }, 'ann', 'phone'),
    isOwnSentMessageSync({ senderId: 'bob', senderDeviceId: 'browser' }, 'ann', 'phone'),
  ]).toEqual([true, true, false, false]);
});

test('entries for thousands of other devices hold nobody up', async () => {
  const decryptMessage = vi.fn().mockRejectedValue(new Error('not for us'));
  const recipients = Array.from({ length: 5000 }, (_, at) => ({ deviceId: `d${at}`, userId: 'u', messageType: 'whisper', body: '' }));
  const envelope = { id: 'm', conversationId: 'c', senderId: 's', senderDeviceId: 'x', createdAt: '', recipients };
  expect(await decryptIncomingMessage({ decryptMessage }, envelope as never, 'ours')).toMatchObject({ success: false });
  expect(decryptMessage.mock.calls.length).toBeLessThan(50);
});
