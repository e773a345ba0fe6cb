import type { ChatMessage } from '@/chat/chat-message';
import { fitting } from '@/chat/clean-values';
import type { EditedText } from '@/crypto/open-payload';
import { passageOf } from '@/crypto/payload-codec';
import type { Queries } from '@/data/database';
import { sentUntil } from '@/data/messages/cleared-chats';
import type { Message } from '@/data/schema/messages';
import type { OwnDevice } from '@/device/own-device';
import { hideMessages, showChange } from '@/device/shown-messages';
import { events } from '@/platform/basics/events';
import { isId } from '@/platform/basics/ids';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import type { IncomingOpener } from './open-incoming';
import { textOf } from './payload-shapes';

type Write = (tx: Queries) => Promise<unknown>;
type Applied = 'done' | 'waiting' | 'later';
type Update = Record<string, unknown> & { conversationId: string };

const show = (device: OwnDevice, changed: ChatMessage) => showChange(device, changed, changed);

/**
 * Applies a change to messages that are stored here. Devices that were away get it again, so a repeated one changes nothing. One that is
 * 'waiting' has yet to get its key, or to be sent again; what this device can't read or store just now comes 'later'. `isAnswer` says that the
 * author's device sent it because this one had asked.
 */
export async function applyUpdate(update: Update, device: OwnDevice, opener: IncomingOpener, isAnswer = false): Promise<Applied> {
  const apply = { edit, delete: remove, pin, unpin: pin }[String(update.action)];
  try {
    return (await apply?.(update, device, opener, isAnswer)) ?? 'done';
  } catch (failure) {
    const kind = update.isDeletedForAll === true ? 'soft' : 'hard';
    const what = update.action === 'delete' ? `${kind} delete messages` : `persist ${update.action} to database`;
    log.error(`[Messages] Failed to ${what}:`, failure);
    return 'later';
  }
}

const lastEdit = ({ editHistory }: Message) => editHistory?.at(-1)?.editedAt ?? 0;

/** Only its author changes a message. */
async function edit(update: Update, device: OwnDevice, opener: IncomingOpener, isAnswer: boolean): Promise<Applied> {
  const { messages } = device;
  const [id, senderId, editedAt] = [textOf(update, 'messageId'), textOf(update, 'senderId'), textOf(update, 'editedAt')];
  if (!id || !senderId) return refuse('An edit names no author');
  const message = await messages.getMessage(id);
  const isAuthor = message?.senderId === senderId && message.conversationId === update.conversationId;
  if (message && !isAuthor) return refuse(`Somebody else's edit of ${id} is refused`);
  // Written while this person had no device, it was encrypted for nobody. Handed over on request, that means that there is none.
  const isForNobody = editedAt !== undefined && Array.isArray(update.recipients) && !update.recipients.length;
  const ownCopy = isForNobody && senderId === device.userId ? textOf(update, 'ownCopy') : undefined;
  if (ownCopy && !message) return keepEarly('edit', id, update, device, opener);
  const isOld = (at?: string) => message !== undefined && Date.parse(at ?? '') <= lastEdit(message);
  if (isOld(editedAt)) return 'done';
  let row: Message | undefined;
  const keep = ({ content, editedAt: written = editedAt, ...passage }: EditedText) => {
    // The time that was written along with the text is the true one.
    if (isOld(written)) return undefined;
    const at = Number.isNaN(Date.parse(written ?? '')) ? undefined : written;
    return async (tx: Queries) => {
      row = await messages.updateAfterEditWithin(tx, id, {
        content: fitting(content),
        isEdited: update.isEdited !== false,
        editedAt: at,
        updatedAt: at,
        ...passage,
      });
    };
  };
  const envelope = { ...update, id, senderId, senderDeviceId: textOf(update, 'senderDeviceId') };
  const isRestored = ownCopy !== undefined && (await openOwnCopy(id, ownCopy, device, keep));
  const outcome = isRestored ? 'read' : await opener.edit(envelope, editedAt, keep, passageOf(message?.metadata).hands);
  if (outcome === 'waiting' || outcome === 'later') return outcome;
  if (outcome === 'unreadable' && !isForNobody) return refuse(`No content for edit message ${id}, skipping update`);
  if (outcome !== 'read' || !(message ?? row)) {
    // Noted anew, an answer that comes twice would be asked for again and again, and one that can't be opened without any pause.
    if (isAnswer) return 'waiting';
    return (await opener.missing.noteEdit(envelope, editedAt)) ? 'done' : 'later';
  }
  await opener.missing.endEdit(id, isAnswer && row !== undefined);
  if (row) {
    show(device, { ...row, links: [] });
    events.emit('textsStored', { userId: device.userId, conversationId: row.conversationId, messages: [row] });
  }
  return 'done';
}

/** Gives whether the person has left it for themselves. Fails while this device's keys can't be had. */
async function openOwnCopy(id: string, copy: string, { encryption, messages }: OwnDevice, keep: (edit: EditedText) => Write | undefined) {
  const cipher = await encryption.ownCipher();
  const text = await cipher.open(copy).catch(() => undefined);
  if (!isRecord(text) || text.messageId !== id || typeof text.content !== 'string') return false;
  const write = keep({ content: text.content, editedAt: textOf(text, 'editedAt') });
  if (write) await messages.inTransaction(write);
  return true;
}

/** It holds once the message has come. */
async function keepEarly(kind: 'pin' | 'edit', messageId: string, update: Update, device: OwnDevice, { missing }: IncomingOpener) {
  const [known] = await device.messages.findKnown([messageId]);
  if (!known?.isRemoved) await missing.early.keep(kind, { messageId, conversationId: update.conversationId, update });
  return 'done' as const;
}

function refuse(text: string): 'done' {
  log.warn(`[Messages] ${text}`);
  return 'done';
}

/** For everyone by the author, for oneself on another device of one's own. Nobody else's deletion changes anything here. */
async function remove(update: Update, device: OwnDevice, { missing }: IncomingOpener) {
  const { messageIds, isDeletedForAll, senderId, conversationId, clearedUntil } = update;
  const { messages, userId } = device;
  const ids = Array.isArray(messageIds) ? messageIds.filter(isId) : [];
  if (isDeletedForAll !== true) {
    if (senderId !== userId) return;
    if (typeof clearedUntil === 'string') ids.push(...(await sentUntil(device.instance.powerSync, conversationId, clearedUntil)));
    await messages.hardDeleteMessages(ids);
    return hideMessages(device, conversationId, ids);
  }
  const stored = await messages.getMessagesByIds(ids, conversationId);
  const unknown = ids.filter((id) => !stored.some((message) => message.id === id));
  if (unknown.length && typeof senderId === 'string') {
    await messages.rememberTakenBack(unknown, senderId);
    await missing.forgetArrived();
  }
  const own = stored.filter((message) => message.senderId === senderId && !message.deletedAt).map(({ id }) => id);
  for (const row of await messages.softDeleteMessages(own, true))
    show(device, own.includes(row.id) ? { ...row, media: [], links: [] } : row);
}

async function pin(update: Update, device: OwnDevice, opener: IncomingOpener) {
  const id = textOf(update, 'messageId');
  if (!isId(id)) return;
  const message = await device.messages.getMessage(id);
  if (!message) return keepEarly('pin', id, update, device, opener);
  if (message.conversationId !== update.conversationId) return;
  const isPinned = typeof update.isPinned === 'boolean' ? update.isPinned : update.action === 'pin';
  const [pinnedAt, pinnedBy] = isPinned ? [textOf(update, 'pinnedAt') ?? null, textOf(update, 'pinnedBy') ?? null] : [null, null];
  const row = await device.messages.updateMessageAfterPin(message.id, { isPinned, pinnedAt, pinnedBy });
  if (row) show(device, row);
  await opener.missing.early.drop('pin', id);
}
