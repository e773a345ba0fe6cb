/*
 * Takes edits, deletions and pins that come in for stored messages, writes them to the database
 * and then repeats them on the screen. applyUpdate picks the handler by the action and catches its
 * failures, so one bad update doesn't stop the caller. The handlers change the database first and
 * show the result only for messages that are loaded in the store.
 */
import type { Message } from '@/data/schema/messages';
import { log } from '@/platform/log';
import type { IncomingOpener } from './open-incoming';
import type { OwnDevice } from './own-device';
import { type Envelope, textOf } from './payload-shapes';

type Update = Record<string, unknown> & { conversationId: string };

/** Lays what was stored over the message on the screen, when it is there. */
function show({ store }: OwnDevice, { conversationId, id }: Message, changes: Partial<Message>) {
  const { messages, setMessage } = store.getState();
  if (messages[conversationId]?.some((message) => message.id === id)) setMessage(conversationId, id, changes);
}

/** Applies a change to messages that are stored here. Devices that were away get it again, so a repeated one changes nothing. */
export async function applyUpdate(update: Update, device: OwnDevice, opener: IncomingOpener) {
  // An action that isn't listed here finds no handler and is passed over without a word.
  const apply = { edit, delete: remove, pin, unpin: pin }[String(update.action)];
  try {
    await apply?.(update, device, opener);
  } catch (failure) {
    log.error(`[Messages] Failed to persist "${update.action}" to database:`, failure);
  }
}

/**
 * Zero for a message that was never edited, so that any real date is later.
 */
const lastEdit = ({ editHistory }: Message) => editHistory?.at(-1)?.editedAt ?? 0;

/** Only its author changes a message. */
async function edit(update: Update, device: OwnDevice, opener: IncomingOpener) {
  const { messages } = device;
  const [id, senderId, editedAt] = [textOf(update, 'messageId'), textOf(update, 'senderId'), textOf(update, 'editedAt')];
  if (!id || !senderId) return log.warn('[Messages] An edit names no message or no author');
  const message = await messages.getMessage(id);
  if (message && message.senderId !== senderId) return log.warn(`[Messages] Somebody else's edit of ${id} is refused`);
  const time = Date.parse(editedAt ?? '');
  // An edit as old as the last one, or older, is a repeat or came too late. A missing or
  // unreadable date gives NaN, for which this comparison is false, so such an edit goes on and is
  // stored without a time.
  if (message && time <= lastEdit(message)) return;
  const envelope: Envelope = { ...update, id, senderId, senderDeviceId: textOf(update, 'senderDeviceId') };
  const content = await opener.edit(envelope, editedAt);
  if (content === undefined) return log.warn(`[Messages] No content for edit message ${id}, skipping update`);
  if (!message) return;
  const at = Number.isNaN(time) ? undefined : editedAt;
  const row = await messages.updateMessageAfterEdit(id, { content, isEdited: update.isEdited !== false, editedAt: at, updatedAt: at });
  await messages.deleteMessageLinks(id);
  if (row) show(device, row, { ...row, links: [] } as Partial<Message>);
}

/** For everyone by the author, for oneself on another device of one's own. Nobody else's deletion changes anything here. */
async function remove({ messageIds, isDeletedForAll, senderId, conversationId }: Update, device: OwnDevice) {
  const { messages, store, userId } = device;
  const ids = Array.isArray(messageIds) ? messageIds.filter((id) => typeof id === 'string') : [];
  // Anything but a plain true counts as a deletion for oneself alone, and that is accepted only
  // from the person's own account.
  if (isDeletedForAll !== true) {
    if (senderId !== userId) return;
    await messages.hardDeleteMessages(ids);
    if (store.getState().messages[conversationId])
      store.getState().setMessages(conversationId, (window) => window.filter(({ id }) => !ids.includes(id)));
    return;
  }
  // Ids of other people's messages drop out here, and so do those already deleted, which makes a
  // repeated deletion harmless.
  const own = (await messages.getMessagesByIds(ids)).filter((message) => message.senderId === senderId && !message.deletedAt);
  await messages.softDeleteMessages(
    own.map(({ id }) => id),
    true,
  );
  // Read again after the deletion, so that the screen gets what is really stored.
  for (const message of await messages.getMessagesByIds(own.map(({ id }) => id))) show(device, message, message);
}

async function pin(update: Update, device: OwnDevice) {
  const id = textOf(update, 'messageId');
  if (!id) return;
  // An explicit flag outweighs the action: "pin" with isPinned false takes the pin away.
  const isPinned = typeof update.isPinned === 'boolean' ? update.isPinned : update.action === 'pin';
  const [pinnedAt, pinnedBy] = isPinned ? [textOf(update, 'pinnedAt') ?? null, textOf(update, 'pinnedBy') ?? null] : [null, null];
  const row = await device.messages.updateMessageAfterPin(id, { isPinned, pinnedAt, pinnedBy });
  if (row) show(device, row, { isPinned, pinnedAt, pinnedBy });
}
