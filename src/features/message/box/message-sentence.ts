import type { ChatMessage } from '@/chat/chat-message';
import { withoutMarkup } from '@/chat/mentions';
import { getMessagePreviewText } from '@/chat/message-preview';
import type { DeliveryStatus } from '@/chat/message-status';
import { timesOf } from './message-time';

/** What stands in place of a message that can't be shown. One that isn't deleted for everyone was deleted by the reader, whoever wrote it. */
export function noticeOf(message: ChatMessage, isOwn: boolean): string | null {
  const { type, deletedAt, isDeletedForAll } = message;
  if (!deletedAt) return type === 'unknown' ? getMessagePreviewText(message) : null;
  return isDeletedForAll && !isOwn ? 'This message was deleted' : 'You deleted this message';
}

type Spoken = { message: ChatMessage; isOwn: boolean; senderName: string; status: DeliveryStatus | null; times?: string };

/** A message as a screen reader says it: who, what, when and how far it has come. */
export function messageSentence({ message, isOwn, senderName, status, times = timesOf(message) }: Spoken): string {
  const what = noticeOf(message, isOwn) ?? withoutMarkup(getMessagePreviewText(message));
  const more = [times, message.isEdited && !message.deletedAt ? 'edited' : '', status].filter(Boolean).join(', ');
  return `${isOwn ? 'You' : senderName}: ${what}, ${more}`;
}
