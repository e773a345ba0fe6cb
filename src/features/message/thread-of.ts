import type { ChatMessage } from '@/chat/chat-message';
import { isId } from '@/platform/ids';

/** The thread that hangs off a message. Its record may come from elsewhere, and is read with care. */
export function threadOf({ threadInfo, deletedAt }: Pick<ChatMessage, 'threadInfo' | 'deletedAt'>) {
  const { threadID, replyCount } = (threadInfo ?? {}) as { threadID?: unknown; replyCount?: unknown };
  if (deletedAt || typeof threadID !== 'string' || !isId(threadID)) return undefined;
  return { id: threadID, replyCount: Number.isInteger(replyCount) ? Math.max(0, Number(replyCount)) : 0 };
}
