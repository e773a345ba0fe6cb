import { useCreateConversation } from '@/api/queries/conversation-queries';
import { useChatStore } from '@/chat/store/chat-store';
import { openConversation } from '@/navigation/open-conversation';
import { alerts } from '@/platform/system/alerts';
import { NewGroupCreationSettings } from './NewGroupCreationSettings';
import { HeaderButton, NewGroupHeader } from './PickerHeader';
import { PickerScreen } from './PickerScreen';
import { useSelection } from './use-selection';

/** The last step to a new group: its name, its settings, its people. */
export function ManageGroupSettingsScreen() {
  const { selected, clear } = useSelection();
  const { name, ...settings } = useChatStore((state) => state.newConversationSettings);
  const resetSettings = useChatStore((state) => state.setNewConversationSettings);
  const { mutate: create, isPending } = useCreateConversation({
    retry: false,
    onSuccess({ id }) {
      openConversation(id);
      clear();
      resetSettings(null);
    },
    onError: () => alerts.show("Couldn't create the group", 'Check your connection and try again.'),
  });
  return (
    <PickerScreen>
      <NewGroupHeader
        members={selected.length}
        right={
          <HeaderButton
            label={isPending ? 'Creating...' : 'Create'}
            disabled={isPending}
            onPress={() => create({ type: 'group', name, participants: selected.map(({ id }) => id), settings })}
          />
        }
      />
      <NewGroupCreationSettings />
    </PickerScreen>
  );
}
