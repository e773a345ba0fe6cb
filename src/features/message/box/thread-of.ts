import type { ChatMessage, ThreadInfo } from '@/chat/chat-message';
import { isId } from '@/platform/basics/ids';

/** The id of the thread that hangs off a message. `threadInfo` may come from another client, so its shape is checked. */
export function threadOf({ threadInfo, deletedAt }: Pick<ChatMessage, 'threadInfo' | 'deletedAt'>): string | undefined {
  const { threadID } = (threadInfo ?? {}) as { [field in keyof ThreadInfo]?: unknown };
  return !deletedAt && isId(threadID) ? threadID : undefined;
}
