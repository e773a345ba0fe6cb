import { useUpdateConversation } from '@/api/queries/server-conversation';
import type { ChatConversation } from '@/chat/chat-message';
import type { Conversation } from '@/data/schema/conversations';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';

/** Changes what a conversation is called and allows. It stands on the device at once, and says so when it can't. */
export function useChangeConversation({ id }: ChatConversation) {
  const { mutate, isPending } = useUpdateConversation({
    onError(failure) {
      log.error('Failed to update conversation:', failure);
      alerts.show("Couldn't save the changes", 'Try again in a moment.');
    },
  });
  return { change: (updates: Partial<Conversation>, onDone?: () => void) => mutate({ id, updates }, { onSuccess: onDone }), isPending };
}
