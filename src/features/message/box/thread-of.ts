import type { ChatMessage } from '@/chat/chat-message';
import { isId } from '@/platform/basics/ids';

/** The id of the thread that hangs off a message. `threadInfo` may come from another client, so its shape is checked. */
export function threadOf({ threadInfo, deletedAt }: Pick<ChatMessage, 'threadInfo' | 'deletedAt'>): string | undefined {
  const { threadID } = (threadInfo ?? {}) as { threadID?: unknown };
  return !deletedAt && isId(threadID) ? threadID : undefined;
}
