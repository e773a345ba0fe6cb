/*
 * Follows one device through a sign-in, a sign-out and the arrival of somebody else, and checks
 * after each what is left in the session, the database, the snapshots and the key store.
 */
import { expect, it } from 'vitest';
import type { ChatConversation } from '@/chat/chat-message';
import { initialUserData } from '@/chat/user-data';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { messages } from '@/data/schema/messages';
import { secrets } from '@/platform/storage/secrets';
import { getConversationSnapshot, setConversationSnapshot } from '../queries/snapshot-cache';
import { performLocalLogout } from './end-session';
import { prepareDeviceFor, settleOwedClearing } from './personal-data';
import { readSession, storeUserSession } from './session';

it('a browser forgets the person who signs out, but for their keys, and those too when somebody else comes', async () => {
  const { db } = getPowerSyncInstance();
  // In this order: the session, the number of messages, the snapshot, the private key.
  const traces = async () => [
    Boolean(await readSession()),
    (await db.select().from(messages)).length,
    Boolean(getConversationSnapshot('c')),
    Boolean(await secrets.read('mivra-signal-identity')),
  ];
  // Also notes 'mara' as the last user; without that, 'jonas' would not be recognised as somebody
  // else later on.
  await prepareDeviceFor('mara');
  await storeUserSession({ token: 't', refreshToken: 'r', user: { ...initialUserData, _id: 'mara', alias: 'mara' } });
  await db
    .insert(messages)
    .values({ id: 'm', content: 'secret', conversationId: 'c', senderId: 'x', createdAt: '2026', updatedAt: '2026' });
  setConversationSnapshot('c', { id: 'c', name: 'secret' } as ChatConversation);
  // Proves that the snapshot does reach the browser's storage, without which the last check would
  // pass for nothing.
  expect(JSON.stringify(localStorage)).toContain('secret');
  await secrets.write('mivra-signal-identity', 'identity', 'private');
  expect(await traces()).toEqual([true, 1, true, true]);

  await performLocalLogout();
  // The sign-out doesn't wait until the device is emptied. This call takes its turn behind the
  // clearing already begun, so the traces are read after it.
  await settleOwedClearing();
  expect(await traces()).toEqual([false, 0, false, true]);
  // The id differs from the stored 'mara', so the keys, which no clearing step covers, are removed
  // as well.
  await prepareDeviceFor('jonas');
  expect(await traces()).toEqual([false, 0, false, false]);
  expect(JSON.stringify(localStorage)).not.toContain('secret');
});
