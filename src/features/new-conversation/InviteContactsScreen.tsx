import { useUser } from '@/chat/store/chat-store';
import { AddConversation } from './AddConversation';
import { PickerHeader } from './PickerHeader';
import { PickerScreen } from './PickerScreen';

export function InviteContactsScreen() {
  return (
    <PickerScreen>
      <PickerHeader title="Invite Contacts" subtitle="These contacts are not on Mivra yet" />
      <AddConversation.Provider conversationType="direct" currentUser={useUser()} showInvitees>
        <AddConversation.Container>
          <AddConversation.SearchBar />
          <AddConversation.InviteesList />
        </AddConversation.Container>
      </AddConversation.Provider>
    </PickerScreen>
  );
}
