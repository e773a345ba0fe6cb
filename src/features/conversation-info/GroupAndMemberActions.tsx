import { hasAdminRole } from '@/chat/roles';
import { ActionRow } from '@/ui/components/ActionRow';
import { useConversationInfoContext } from './conversation-info-context';

type Props = {
  onNewGroupPress: () => void;
  onAddMembersPress: () => void;
  /** what the conversation is called in "Create a group with …" */
  conversationName: string;
};

/** More people: into the group, or together with these ones into a new group. */
export function GroupAndMemberActions({ onNewGroupPress, onAddMembersPress, conversationName }: Props) {
  const { conversation, currentUserId } = useConversationInfoContext();
  if (conversation.type !== 'group')
    return <ActionRow icon="person-2-fill" label="New Group" text={`Create a group with ${conversationName}`} onPress={onNewGroupPress} />;
  const mayAdd = conversation.canAddMembers || hasAdminRole(conversation.participants?.find(({ userId }) => userId === currentUserId));
  return mayAdd ? <ActionRow icon="person-2-fill" label="Add Members" onPress={onAddMembersPress} /> : null;
}
