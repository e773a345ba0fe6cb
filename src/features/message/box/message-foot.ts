import type { MessageBoxContextValue } from './message-box-context';
import { formatMessageTime } from './message-time';
import { threadOf } from './thread-of';

const RTL = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

// The widest that letters, marks and the gaps between them get in the foot's size.
const LETTER = 6.4;
const GAP = 4;
const MARK = 17;
const FAILED = 38;

/**
 * The room that the foot takes at the end of a text's last line; 0 when it stands below. Lines that run from the right end where the
 * foot would be.
 */
export function roomForFoot({ message, isDeleted, isStill, status, emojiCount }: MessageBoxContextValue): number {
  const isBelow = isStill ? !isDeleted : threadOf(message);
  if (emojiCount || isBelow || (!isDeleted && (!message.content || RTL.test(message.content)))) return 0;
  const letters = formatMessageTime(message.createdAt).length + (message.isEdited ? 'Edited'.length : 0);
  const mark = status && (status === 'failed' ? FAILED : MARK) + GAP;
  return letters * LETTER + (message.isEdited ? GAP : 0) + (mark ?? 0) + 2 * GAP;
}
