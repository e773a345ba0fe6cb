/*
 * Stores one group message that is due in about ten years, lets the follower run beside it, and
 * counts how often the follower queries the database.
 */
import { expect, test, vi } from 'vitest';
import { StoredMessages } from '@/data/messages/stored-messages';
import { conversations } from '@/data/schema/conversations';
import type { OwnDevice } from '@/device/own-device';
import { clock, wait } from '@/platform/basics/clock';
import { openDatabase } from '../../../test/open-database';
import { followVanishing } from './vanishing-messages';

test('a message that deletes itself in ten years keeps no device busy until then', async () => {
  const instance = await openDatabase();
  const messages = new StoredMessages(instance.db, instance.powerSync);
  const times = { createdAt: clock.iso(), updatedAt: clock.iso() };
  await instance.db.insert(conversations).values({ id: 'club', type: 'group', autoDeleteMessages: 5, ...times } as never);
  const metadata = { vanishesAfter: 315_360_000 };
  await messages.createMessage({
    id: 'm',
    conversationId: 'club',
    senderId: 'guest',
    status: 'delivered',
    metadata,
    createdAt: clock.iso(),
  });
  const looks = vi.spyOn(instance.powerSync, 'getAll');
  const stop = followVanishing({ instance, messages } as unknown as OwnDevice);
  await vi.waitFor(() => expect(looks).toHaveBeenCalled());
  // A delay above 2,147,483,647 ms, about 24.8 days, makes setTimeout fire at once. Ten years
  // without a cap would therefore mean look after look, and 200 ms are plenty for a second one to
  // be counted.
  await wait(200);
  stop();
  expect(looks).toHaveBeenCalledTimes(1);
  await instance.close();
});
