import { cleanStored } from '@/chat/clean-incoming';
import { MESSAGE_KINDS } from '@/chat/message-kinds';
import { readUnknownKinds } from '@/data/messages/unknown-kinds';
import type { OwnDevice } from '@/device/own-device';
import { showChange } from '@/device/shown-messages';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';
import { exclusively } from '@/platform/tabs/exclusively';

const KNOWN = 'knownKinds';

/** Messages of kinds that only this version knows are drawn from now on. To find them takes a look at every message. */
async function readLateKinds(device: OwnDevice) {
  const known = Object.keys(MESSAGE_KINDS).join();
  if ((await keyValue.read(KNOWN)) === known) return;
  const stored = await readUnknownKinds(device.instance.powerSync, cleanStored);
  await keyValue.write(KNOWN, known);
  for (const message of await device.messages.getMessagesByIds(stored.map(({ id }) => id))) {
    showChange(device, message, message);
    events.emit('textsStored', { userId: device.userId, conversationId: message.conversationId, messages: [message] });
  }
}

/** Looks for them once with each version that knows more, and after a backup was taken in. Gives back the function that ends it. */
export function followKnownKinds(device: OwnDevice): () => void {
  const look = () =>
    exclusively(KNOWN, () => readLateKinds(device)).catch((failure) =>
      log.warn('[Messages] What came before this version is still unread:', failure),
    );
  void look();
  return events.on('databaseReinitialized', async () => {
    await keyValue.remove(KNOWN);
    await look();
  });
}
