/*
 * Checks how `pushWithAck` turns a channel's answer, refusal, silence or exception into a result
 * or an error, and what a redelivery puts on the wire. No server takes part: each test builds a
 * fake channel with its answer fixed beforehand, hands it to the service and looks at the outcome
 * or at the recorded push.
 */
import { expect, test, vi } from 'vitest';
import { KeyDistributionService } from './key-distribution';

const service = new KeyDistributionService({} as never, {} as never, 'me', 'phone');

/** A channel on which the test gives the answer: the status and what comes with it. */
function channelThat(...answer: [status?: string, reply?: unknown]) {
  // `receive` gives back the same handle because the service chains its three listeners on it.
  // Without an answer no status matches, so no listener is ever called and only the service's own
  // timer can end the wait.
  const push = vi.fn(() => {
    const handle = {
      receive(status: string, listener: (reply: unknown) => void) {
        // Answers after the current code has run, as a real channel would, so the other listeners
        // are registered by then.
        if (status === answer[0]) queueMicrotask(() => listener(answer[1]));
        return handle;
      },
    };
    return handle;
  });
  return { push, onError: () => 0, off: () => {} } as never as Parameters<typeof service.requestSenderKey>[3];
}

// The code may come under any of three names, and `message` goes before `reason`: 'No' wins over
// 'Other'. A code that isn't known, a bare text or null all end as CHANNEL_PUSH_FAILED, with the
// text kept if there is one.
test.each([
  [{ code: 'NOT_JOINED', reason: 'Join first' }, 'SERVER_NOT_JOINED', 'Join first'],
  [{ error_code: 'ENCRYPTION_REQUIRED', message: 'No', reason: 'Other' }, 'SERVER_ENCRYPTION_REQUIRED', 'No'],
  [{ errorCode: 'NO_SUCH_CODE' }, 'CHANNEL_PUSH_FAILED', 'push error'],
  ['closed', 'CHANNEL_PUSH_FAILED', 'closed'],
  [null, 'CHANNEL_PUSH_FAILED', 'push error'],
])('the refusal %j fails with %s', async (reply, code, message) => {
  await expect(service.pushWithAck(channelThat('error', reply), 'ask', {})).rejects.toMatchObject({ code, message });
});

test('an answer is given on; silence ends after a while, and what comes later changes nothing', async () => {
  expect(await service.pushWithAck(channelThat('ok', { n: 1 }), 'ask', {})).toEqual({ n: 1 });
  const timeout = { code: 'CHANNEL_PUSH_TIMEOUT', message: 'ask timeout' };
  await expect(service.pushWithAck(channelThat('timeout'), 'ask', {})).rejects.toMatchObject(timeout);
  // The channel reporting a timeout and the service's own timer, here after 10 ms, must give the
  // same error, so callers needn't tell them apart.
  await expect(service.pushWithAck(channelThat(), 'ask', {}, 10)).rejects.toMatchObject(timeout);
  const closed = channelThat();
  // This throws before a timer or a promise exists; as `pushWithAck` is async, the caller still
  // gets a rejection.
  vi.mocked(closed.push).mockImplementation(() => {
    throw new Error('not joined');
  });
  await expect(service.pushWithAck(closed, 'ask', {})).rejects.toThrow('not joined');
});

test('a message that is sent again names the device that asked for it, and nothing that it lacks', async () => {
  const channel = channelThat('ok');
  const recipients = [{ userId: 'u', deviceId: 'd', ciphertext: 'x', messageType: 'prekey' as const }];
  // Null and 0 are both falsy, so neither `reply_to_message_id` nor `forward_count` appears in the
  // payload expected below.
  const message = { id: 'm', conversationId: 'c', type: 'text' as const, createdAt: 'then', replyToMessageId: null, forwardCount: 0 };
  await service.sendDirectMessageRedelivery('c', 'u', 'd', { ...message, recipients, senderId: 'me', senderDeviceId: 'phone' }, channel);
  // The third argument, the timeout, is cut off; only event and payload matter here.
  expect(vi.mocked(channel.push).mock.calls[0]?.slice(0, 2)).toEqual([
    'direct_message_redelivery',
    {
      conversation_id: 'c',
      target_user_id: 'u',
      target_device_id: 'd',
      message: {
        id: 'm',
        conversation_id: 'c',
        type: 'text',
        encryption_version: 1,
        recipients: [{ user_id: 'u', device_id: 'd', ciphertext: 'x', message_type: 'prekey' }],
        created_at: 'then',
        sender_id: 'me',
        sender_device_id: 'phone',
      },
    },
  ]);
});
