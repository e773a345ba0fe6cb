import { useState } from 'react';
import { useUser } from '@/chat/store/chat-store';
import { MuteSheet } from '@/features/mute/MuteSheet';
import type { ConversationWithNotifications } from './home-conversations';
import { ownParticipant } from './home-list';

/** A list's mute sheet. It keeps the conversation's id while it slides out, and looks its row up anew, so that the check mark follows a change. */
export function useMuteSheet(current: Map<string, ConversationWithNotifications>) {
  const userId = useUser()?.id;
  const [id, setId] = useState<string>();
  const [isOpen, setOpen] = useState(false);
  const conversation = current.get(id ?? '');
  return {
    chooseMute(chosen: ConversationWithNotifications) {
      setId(chosen.id);
      setOpen(true);
    },
    muteSheet: (
      <MuteSheet participant={conversation && ownParticipant(conversation, userId)} visible={isOpen} onClose={() => setOpen(false)} />
    ),
  };
}
