import type { ChatMessage } from '@/chat/chat-message';
import type { SequenceContextValue } from './message-box-context';

const APART = 12;
const TOGETHER = 2;
/** The chips that hang below a bubble, and a little more. */
const REACTIONS = 18 + 4;

/** The room between a message and its neighbours. Runs of one sender stand close together. */
export const spaceAbove = ({ isFirstInSequence }: SequenceContextValue) => (isFirstInSequence ? APART : TOGETHER);
export const spaceBelow = ({ reactions }: ChatMessage, { isLastInSequence }: SequenceContextValue) =>
  reactions?.length ? REACTIONS : isLastInSequence ? APART : TOGETHER;
