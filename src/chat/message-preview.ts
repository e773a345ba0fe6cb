import { mediaSummary, type SummedUp } from './media-summary';
import { kindOf } from './message-kinds';

type PreviewMessage = {
  type?: string | null;
  content?: string | null;
  deletedAt?: string | null;
  isDeletedForAll?: boolean | null;
  media?: SummedUp[] | null;
};

const isBlank = (text: string | null | undefined): text is '' | null | undefined => !text || !/\S/.test(text);

/** A conversation's last message in one line; mentions keep their markup. */
export function getMessagePreviewText(message: PreviewMessage | null | undefined): string {
  if (!message) return '';
  if (message.deletedAt || message.isDeletedForAll) return 'Message deleted';
  if (!isBlank(message.content)) return message.content as string;
  if (message.type === 'system') return message.content || 'System message';
  return kindOf(message.type).preview(message);
}

/** What a reply quotes of a message that may have no text. */
export const getReplyPreviewText = (text?: string | null, media?: SummedUp[] | null): string =>
  isBlank(text) ? mediaSummary(media) : (text as string);
