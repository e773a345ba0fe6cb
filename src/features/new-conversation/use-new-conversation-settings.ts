import type { NewConversationSettings } from '@/chat/store/chat-state';
import { useChatStore } from '@/chat/store/chat-store';

/** The settings of the group that is being made. They last until it is created. */
export function useNewConversationSettings() {
  const settings = useChatStore((state) => state.newConversationSettings);
  const replace = useChatStore((state) => state.setNewConversationSettings);
  return { settings, change: (patch: Partial<NewConversationSettings>) => replace({ ...settings, ...patch }) };
}
