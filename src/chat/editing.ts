import { clock } from '@/platform/clock';
import type { ChatMessage } from './chat-message';
import { timeOf } from './message-order';

/** so long a text can be edited after it was written */
export const EDIT_TIME_LIMIT_MS = 900_000;

export const ageOf = ({ createdAt }: Pick<ChatMessage, 'createdAt'>) => clock.now() - timeOf(createdAt);

/** Whether the person may still correct the message. */
export const isEditable = (message: Pick<ChatMessage, 'createdAt' | 'deletedAt' | 'senderId'>, userId: string) =>
  message.senderId === userId && !message.deletedAt && ageOf(message) < EDIT_TIME_LIMIT_MS;
