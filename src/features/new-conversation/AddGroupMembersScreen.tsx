/*
 * Collects the members of a group before its settings are chosen. The picker changes the
 * selection, the frame shows its size, and the header leads on once at least one person is
 * selected. The settings live in the chat store and outlast this component, so they are cleared
 * when the screen is removed from the navigator.
 */
import { useEffect } from 'react';
import { useChatStore, useUser } from '@/chat/store/chat-store';
import { useRouteParams } from '@/navigation/route-params';
import { ROUTES } from '@/navigation/routes';
import { AddConversation } from './AddConversation';
import { NewGroupFrame } from './NewGroupFrame';
import { useSelectionOfScreen } from './use-selection';

/** Picks the people of a new group. */
export function AddGroupMembersScreen() {
  const { navigation, selected } = useSelectionOfScreen();
  const { participants } = useRouteParams<'addGroupMembersScreen'>();
  const setSettings = useChatStore((state) => state.setNewConversationSettings);
  // Whoever gives the group up begins the next one from the beginning.
  useEffect(() => navigation.addListener('beforeRemove', () => setSettings(null)), [navigation, setSettings]);
  return (
    <NewGroupFrame
      members={selected.length}
      action={{
        label: 'Next',
        isDisabled: !selected.length,
        // This puts the settings screen on top without removing this one, so `beforeRemove`
        // doesn't fire and the settings survive a step forward and back.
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
