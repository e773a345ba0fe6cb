import type { MessageChange } from '@/data/schema/messages';
import { getChannelErrorCode } from './acknowledgement';

const EDIT_REFUSALS: Record<string, string> = {
  ENCRYPTION_REQUIRED: 'Conversation is encrypted. Please retry.',
  INVALID_PAYLOAD: 'Invalid update payload. Please retry.',
  NOT_FOUND: 'Message not found.',
  UNAUTHORIZED: 'You are not allowed to modify this message.',
  EDIT_TIME_EXPIRED: 'Edit time limit exceeded.',
  MESSAGE_DELETED: 'Message was deleted and cannot be modified.',
  DATABASE_ERROR: 'Database error while syncing update.',
  INTERNAL_ERROR: 'Server error while syncing update.',
};

const REFUSALS: Record<MessageChange['action'], string> = {
  edit: 'Failed to edit message',
  delete: 'Failed to sync delete. Deleted locally only.',
  pin: 'Failed to sync pin. Pin saved locally only.',
  unpin: 'Failed to sync unpin. Unpin saved locally only.',
};

/** What the log says of a change that can't reach the server, is refused or gets no answer. */
const SYNC_TEXTS = {
  edit: { join: 'Failed to join channel for edit:', failed: 'Failed to sync edit:', timeout: 'Edit sync timeout' },
  delete: { join: 'Failed to join channel for delete:', failed: 'Failed to sync delete:', timeout: 'Delete sync timeout' },
  clear: { join: 'Failed to join channel for bulk delete:', failed: 'Failed to sync bulk delete:', timeout: 'Bulk delete sync timeout' },
  pin: { join: 'Failed to join channel for pin:', failed: 'Failed to sync pin:', timeout: 'Pin sync timeout' },
  unpin: { join: 'Failed to join channel for unpin:', failed: 'Failed to sync unpin:', timeout: 'Unpin sync timeout' },
};

export const syncTexts = (change: MessageChange) =>
  SYNC_TEXTS[change.action === 'delete' && change.messageIds.length > 1 ? 'clear' : change.action];

/** The server says so when it has done already what it is asked for: the answer to the first try was lost. */
const DONE_BEFORE: Partial<Record<MessageChange['action'], string>> = {
  delete: 'NOT_FOUND',
  pin: 'ALREADY_PINNED',
  unpin: 'NOT_PINNED',
};

export const isDoneBefore = ({ action }: MessageChange, code: string) => DONE_BEFORE[action] === code;

/** What the server has against an edit. */
export const getUpdateErrorMessage = (reply: unknown, fallback: string): string =>
  EDIT_REFUSALS[getChannelErrorCode(reply) ?? ''] ?? fallback;

/** What the person is told when the server won't have their change. */
export const refusalNotice = ({ action }: MessageChange, reply: unknown): string =>
  action === 'edit' ? getUpdateErrorMessage(reply, REFUSALS.edit) : REFUSALS[action];
