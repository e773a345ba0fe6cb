import { useRoute } from '@react-navigation/native';
import { ROUTES } from '@/app/routes';
import { useUser } from '@/messaging/chat-store/chat-store';
import { AddConversation } from './AddConversation';
import { HeaderButton, PickerHeader } from './PickerHeader';
import { PickerScreen } from './PickerScreen';
import { MOST_MEMBERS } from './picker-rules';
import { useSelectionOfScreen } from './use-selection';

/** Picks the people of a new group. */
export function AddGroupMembersScreen() {
  const { navigation, selected } = useSelectionOfScreen();
  const { participants } = (useRoute().params ?? {}) as { participants?: string[] };
  return (
    <PickerScreen>
      <PickerHeader
        title="New Group"
        subtitle={`${selected.length} of ${MOST_MEMBERS} members`}
        left={<HeaderButton label="Cancel" onPress={() => navigation.goBack()} />}
        right={
          <HeaderButton label="Next" disabled={!selected.length} onPress={() => navigation.navigate(ROUTES.MANAGE_GROUP_SETTINGS_SCREEN)} />
        }
      />
      <AddConversation.Provider conversationType="group" currentUser={useUser()} initialParticipantIds={participants}>
        <AddConversation.Container>
          <AddConversation.SearchBar />
          <AddConversation.SelectedMembersStrip />
          <AddConversation.ContactsList />
        </AddConversation.Container>
      </AddConversation.Provider>
    </PickerScreen>
  );
}
