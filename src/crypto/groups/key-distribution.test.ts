import { expect, test, vi } from 'vitest';
import { apiClient } from '@/api/requests/api-client';
import { clock } from '@/platform/basics/clock';
import { keyValue } from '@/platform/storage/key-value';
import { KeyDistributionService } from './key-distribution';

/** a group in which everybody reads who is named */
const holders = {
  among: async (_: string, userIds: string[]) => userIds,
  changes: async () => ({ fresh: [], gone: [] }),
  add: async () => {},
  remove: async () => {},
  times: async () => [[1, null, ['ann']]] as never,
};
/**
 * An empty cipher and empty sessions are enough here: pushing, and sending a message again, touch
 * only the channel.
 */
const service = new KeyDistributionService({} as never, {} as never, 'me', 'phone', holders);

/** A channel on which the test gives the answer: the status and what comes with it. */
function channelThat(...answer: [status?: string, reply?: unknown]) {
  const push = vi.fn(() => {
    const handle = {
      receive(status: string, listener: (reply: unknown) => void) {
        // The answer comes in a microtask, after the chain of receive calls is complete. Without
        // an answer no status matches and no listener is ever called.
        if (status === answer[0]) queueMicrotask(() => listener(answer[1]));
        return handle;
      },
    };
    return handle;
  });
  return { push, onError: () => 0, off: () => {} } as never as Parameters<typeof service.requestSenderKey>[3];
}

test.each([
  [{ code: 'NOT_JOINED', reason: 'Join first' }, 'SERVER_NOT_JOINED', 'Join first'],
  [{ error_code: 'ENCRYPTION_REQUIRED', message: 'No', reason: 'Other' }, 'SERVER_ENCRYPTION_REQUIRED', 'No'],
  [{ errorCode: 'NO_SUCH_CODE' }, 'CHANNEL_PUSH_FAILED', 'push error'],
  ['closed', 'CHANNEL_PUSH_FAILED', 'closed'],
  [null, 'CHANNEL_PUSH_FAILED', 'push error'],
])('the refusal %j fails with %s', async (reply, code, message) => {
  // The code gets the prefix SERVER_ before it is looked up, so an unknown one ends as
  // CHANNEL_PUSH_FAILED. For the text, message goes before reason, then a reply that is itself a
  // string, then "push error".
  await expect(service.pushWithAck(channelThat('error', reply), 'ask', {})).rejects.toMatchObject({ code, message });
});

test('an answer is given on; silence ends after a while, and what comes later changes nothing', async () => {
  expect(await service.pushWithAck(channelThat('ok', { n: 1 }), 'ask', {})).toEqual({ n: 1 });
  const timeout = { code: 'CHANNEL_PUSH_TIMEOUT', message: 'ask timeout' };
  await expect(service.pushWithAck(channelThat('timeout'), 'ask', {})).rejects.toMatchObject(timeout);
  // Nothing answers here, so the limit of 10 ms ends the wait, with the same error as a timeout
  // that the channel reports.
  await expect(service.pushWithAck(channelThat(), 'ask', {}, 10)).rejects.toMatchObject(timeout);
  const closed = channelThat();
  // A push that throws at once isn't turned into a refusal: its own error reaches the caller.
  vi.mocked(closed.push).mockImplementation(() => {
    throw new Error('not joined');
  });
  await expect(service.pushWithAck(closed, 'ask', {})).rejects.toThrow('not joined');
});

test('a message that is sent again names the device that asked for it, and nothing that it lacks', async () => {
  const channel = channelThat('ok');
  const recipients = [{ userId: 'u', deviceId: 'd', ciphertext: 'x', messageType: 'prekey' as const }];
  const message = { id: 'm', conversationId: 'c', type: 'text' as const, createdAt: 'then', replyToMessageId: null, forwardCount: 0 };
  await service.sendDirectMessageRedelivery('c', 'u', 'd', { ...message, recipients, senderId: 'me', senderDeviceId: 'phone' }, channel);
  // The null reply and the forward count of 0 are falsy, so their fields are absent from the
  // payload rather than sent empty.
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

/** A device whose group has so many others, and can't be encrypted for the ones that are named. */
function distributor(count: number, unreachable: string[] = []) {
  // The targets number one more than count: the tablet joins the others, while the sending phone
  // and the participant without any ids drop out.
  const others = Array.from({ length: count }, (_, n) => ({ device_id: `other ${n}` }));
  const participants = [
    { user_id: 'me', devices: [{ device_id: 'phone' }, { device_id: 'tablet' }] },
    { user_id: 'ann', devices: others },
    { devices: [{}] },
  ];
  vi.spyOn(apiClient, 'get').mockResolvedValue({ data: { participants } } as never);
  const key = { senderKeyId: 7, iteration: 3, chainKey: 'c', publicSigningKey: 'p' };
  const cipher = { createDistributionMessage: vi.fn(async () => key) };
  // Failures are returned in the device's place, not thrown, because the service matches results
  // to devices by position. The body is the plaintext itself, so a test can read it back as
  // ciphertext; type 1 becomes "whisper" and 3 "prekey".
  const encrypt = vi.fn(async (devices: { deviceId: string }[], plaintext: (device: object) => Uint8Array) =>
    devices.map((device) =>
      unreachable.includes(device.deviceId)
        ? new Error('no keys')
        : { type: device.deviceId === 'tablet' ? 1 : 3, body: new TextDecoder().decode(plaintext(device)) },
    ),
  );
  const service = new KeyDistributionService(
    cipher as never,
    { encryptForDevices: encrypt, noteDevices: async () => {} } as never,
    'me',
    'phone',
    holders,
  );
  return { service, encrypt, key };
}
const failuresLog = async () => JSON.parse((await keyValue.read('e2e:sender-key-distribution-failures:v1')) ?? '{}');

/** A channel on which the test answers each push when it likes to. */
function patientChannel() {
  const answers: (() => void)[] = [];
  const push = vi.fn((_event: string, _payload: { distribution_messages: Record<string, string>[] }) => {
    const handle = {
      receive(status: string, listener: () => void) {
        // Only the listener for "ok" is kept, so the list grows by one with each push, and a push
        // stays unanswered until the test calls its entry.
        if (status === 'ok') answers.push(listener);
        return handle;
      },
    };
    return handle;
  });
  return { answers, push, channel: { push, onError: () => 0, off: () => {} } as never };
}

test('every other device gets the key, fifty with each push, and the next fifty once those are there', async () => {
  const { service, encrypt, key } = distributor(119);
  const { answers, push, channel } = patientChannel();
  // Not awaited yet: it can't finish before the loop below has answered all three pushes.
  const sending = service.distributeSenderKey('choir', 2, channel);
  for (let batch = 1; batch <= 3; batch++) {
    await vi.waitFor(() => expect(answers).toHaveLength(batch));
    // While the latest push is unanswered, no further one may have gone out.
    expect(push).toHaveBeenCalledTimes(batch);
    answers.at(-1)?.();
  }
  const { success, failed, senderKeyId } = await sending;
  expect([success.length, failed, senderKeyId]).toEqual([120, [], 7]);
  const entries = push.mock.calls.map(([, { distribution_messages }]) => distribution_messages);
  expect(entries.map(({ length }) => length)).toEqual([50, 50, 20]);
  // 120 targets are encrypted as 100 and 20, but pushed as 50, 50 and 20.
  expect(Math.max(...encrypt.mock.calls.map(([devices]) => devices.length))).toBe(100);
  // The order of these fields matters, since the ciphertexts are compared as JSON strings; holders
  // comes last, and only in the text for the sender's own tablet.
  const text = {
    type: 'sender_key_distribution',
    conversationId: 'choir',
    senderUserId: 'me',
    senderDeviceId: 'phone',
    groupEpoch: 2,
    distribution: key,
  };
  expect(entries[0]?.slice(0, 2)).toEqual([
    {
      user_id: 'me',
      device_id: 'tablet',
      ciphertext: JSON.stringify({ ...text, holders: [[1, null, ['ann']]] }),
      message_type: 'whisper',
      group_epoch: 2,
    },
    { user_id: 'ann', device_id: 'other 0', ciphertext: JSON.stringify(text), message_type: 'prekey', group_epoch: 2 },
  ]);
});

test('texts needn’t wait for more than two answers: who is there is asked for beside the epoch, and the key leaves right before them', async () => {
  const { service } = distributor(3);
  // The spy may still hold calls from earlier tests, which would spoil the count of one below.
  vi.mocked(apiClient.get).mockClear();
  const { answers, channel } = patientChannel();
  let tellEpoch = (_: number) => {};
  // The executor runs at once, so tellEpoch is the real resolver before anything calls it.
  const epoch = new Promise<number>((tell) => {
    tellEpoch = tell;
  });
  const sending = service.distributeSenderKey('choir', epoch, channel, { isFollowed: true });
  // Checked before the epoch is told: the participants are asked for in the same step that starts
  // waiting for it.
  expect(apiClient.get).toHaveBeenCalledTimes(1);
  tellEpoch(2);
  // Nobody answers the push, yet the call ends. Three others and the tablet make one batch, which
  // is the last and so isn't waited for; success then means handed to the channel, not
  // acknowledged.
  expect((await sending).success).toHaveLength(4);
  expect(answers).toHaveLength(1);
});

test('a device that can’t be encrypted for holds up nobody, and is noted until it has the key', async () => {
  // The first reading of the clock gives "monday" and later ones "tuesday", which tells the first
  // failure from the repeated one.
  vi.spyOn(clock, 'iso').mockReturnValueOnce('monday').mockReturnValue('tuesday');
  const channel = channelThat('ok');
  const device = { userId: 'ann', deviceId: 'other 1' };
  // Each round has a new service, so the retry count of 2 can only come from the stored log. The
  // first failure's time stays, and the last one's moves on.
  for (const retryCount of [1, 2]) {
    const { success, failed } = await distributor(3, ['other 1']).service.distributeSenderKey('choir', 2, channel);
    expect([success.length, failed]).toEqual([3, [{ ...device, error: 'no keys' }]]);
    const times = { firstFailedAt: 'monday', lastFailedAt: retryCount === 1 ? 'monday' : 'tuesday' };
    expect(await failuresLog()).toEqual({
      'choir:ann:other 1': { conversationId: 'choir', ...device, error: 'no keys', retryCount, ...times },
    });
  }
  const { service } = distributor(3);
  // An empty refusal gives "push error". The failure is noted before it is thrown on, so the log
  // can be read right after.
  await expect(service.distributeSenderKeyToDevice('band', 'ann', 'other 1', 2, channelThat('error', {}))).rejects.toThrow('push error');
  // Entries are kept by conversation as well as by device, so the same device stands here twice.
  expect(Object.keys(await failuresLog())).toEqual(['choir:ann:other 1', 'band:ann:other 1']);
  // Success in one conversation clears that conversation's entry only; the other goes with the
  // next call, which hands the key to the whole group.
  await service.distributeSenderKeyToDevice('band', 'ann', 'other 1', 2, channel);
  await service.distributeSenderKey('choir', 2, channel);
  expect(await failuresLog()).toEqual({});
});
