import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import type { Message } from '../schema/messages';
import { timeText, type WithMoments } from '../time-text';

const TIMES = ['createdAt', 'updatedAt', 'statusUpdatedAt', 'deliveredAt', 'readAt', 'deletedAt'] as const;

export type MessagePatch = Partial<WithMoments<Message, (typeof TIMES)[number]>>;
/** A message as its sender, a channel or another device gives it. Fields that are no columns are ignored. */
export type MessageRecord = MessagePatch & Pick<Message, 'id' | 'conversationId' | 'senderId'>;

/** Times become text. An empty one is left out: no write of a whole record ever clears a stored time. */
export function normalizeDateFields(given: MessagePatch): Partial<Message> {
  const { ...record } = given;
  for (const field of TIMES) {
    const moment = record[field];
    if (moment) record[field] = timeText(moment);
    else delete record[field];
  }
  return record as Partial<Message>;
}

/** The id of a message is its sender's choice, so somebody else's message may arrive under it. */
export function isSameMessage(stored: Message, copy: Pick<Message, 'conversationId' | 'senderId'>) {
  return stored.senderId === copy.senderId && stored.conversationId === copy.conversationId;
}

export const logForeignId = (id: string) => log.warn(`A record reuses the id of another message and is skipped: ${id}`);

/** When this version of the text was written; the original counts as older than every edit. */
function editedAt({ isEdited, editHistory, updatedAt }: Partial<Message>): number {
  const last = editHistory?.at(-1)?.editedAt;
  if (last) return last;
  return (isEdited && Date.parse(updatedAt ?? '')) || 0;
}

/**
 * Merges a duplicate of a message into the stored one: what it carries replaces what is stored. But duplicates travel slowly,
 * so a deleted message stays deleted and an edited text is never replaced by an earlier version.
 */
export function mergeCopy(stored: Message, copy: Partial<Message>): Message {
  const merged = { ...stored };
  for (const [field, value] of Object.entries(copy)) if (field in stored && value !== undefined) Object.assign(merged, { [field]: value });
  if (editedAt(stored) > editedAt(copy)) {
    const { type, content, isEdited, editHistory, mentions, details } = stored;
    // Through whose hands the text came belongs to it: the copy's were others, maybe more trusted ones.
    const metadata = { ...merged.metadata, hands: stored.metadata?.hands };
    Object.assign(merged, { type, content, isEdited, editHistory, mentions, details, metadata });
  }
  if (stored.deletedAt) merged.isDeletedForAll ||= stored.isDeletedForAll;
  return merged;
}

/** What a deletion leaves of a message's own words. */
export const EMPTIED = { content: null, editHistory: [], locationType: null, locationData: null, details: null } satisfies Partial<Message>;

/** What a deletion took away stays away, whatever a copy brings. */
export const withoutDeletedText = (message: Message): Message => (message.deletedAt ? { ...message, ...EMPTIED } : message);

/** The text moves into the history, and the new one takes its place. That of an unknown kind stays among what came of it. */
export function editedMessage({ type, details, ...stored }: Message, content: string, editedAt = clock.now()): Partial<Message> {
  const isUnknown = type === 'unknown';
  const former = String((isUnknown ? details?.content : stored.content) ?? '');
  const editHistory = [...(stored.editHistory ?? []), { content: former, editedAt }];
  return isUnknown ? { details: { ...details, content }, editHistory } : { content, editHistory };
}
