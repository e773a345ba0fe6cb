import { useUser } from '@/chat/store/chat-store';
import { useRouteParams } from '@/navigation/route-params';
import { ROUTES } from '@/navigation/routes';
import { AddConversation } from './AddConversation';
import { NewGroupFrame } from './NewGroupFrame';
import { useSelectionOfScreen } from './use-selection';

/** Picks the people of a new group. */
export function AddGroupMembersScreen() {
  const { navigation, selected } = useSelectionOfScreen();
  const { participants } = useRouteParams<'addGroupMembersScreen'>();
  return (
    <NewGroupFrame
      members={selected.length}
      action={{
        label: 'Next',
        isDisabled: !selected.length,
        onPress: () => navigation.navigate(ROUTES.MANAGE_GROUP_SETTINGS_SCREEN),
      }}
    >
      <AddConversation.Provider conversationType="group" currentUser={useUser()} initialParticipantIds={participants}>
        <AddConversation.Container>
          <AddConversation.SearchBar />
          <AddConversation.SelectedMembersStrip />
          <AddConversation.ContactsList />
        </AddConversation.Container>
      </AddConversation.Provider>
    </NewGroupFrame>
  );
}
