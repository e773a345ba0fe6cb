import type { MessageBoxContextValue } from './message-box-context';
import { threadOf } from './thread-of';

const RTL = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;

// Widths in the foot's font size, estimated upwards: measuring would take a second layout of every message.
const LETTER = 6.4;
const GAP = 4;
const MARK = 17;
const FAILED = 38;

/**
 * The width that a text's last line leaves free at its end for the foot; 0 when the foot stands below the text. So it does with
 * right-to-left text, whose lines end at the left.
 */
export function roomForFoot({ message, times, isDeleted, inThread, status, emojiCount }: MessageBoxContextValue): number {
  const isBelow = inThread ? !isDeleted : threadOf(message);
  if (emojiCount || isBelow || (!isDeleted && (!message.content || RTL.test(message.content)))) return 0;
  const letters = times.length + (message.isEdited ? 'Edited'.length : 0);
  const mark = status && (status === 'failed' ? FAILED : MARK) + GAP;
  return letters * LETTER + (message.isEdited ? GAP : 0) + (mark ?? 0) + 2 * GAP;
}
