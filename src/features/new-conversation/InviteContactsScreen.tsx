import { useUser } from '@/chat/store/chat-store';
import { AddConversation } from './AddConversation';
import { useDeviceContacts } from './InviteesList';
import { PickerHeader } from './PickerHeader';
import { PickerScreen } from './PickerScreen';

export function InviteContactsScreen() {
  const { data: contacts } = useDeviceContacts();
  return (
    <PickerScreen>
      <PickerHeader title="Invite Contacts" subtitle={contacts?.length ? 'These contacts are not on Mivra yet' : undefined} />
      <AddConversation.Provider conversationType="direct" currentUser={useUser()} showInvitees>
        <AddConversation.Container>
          <AddConversation.SearchBar />
          <AddConversation.InviteesList />
        </AddConversation.Container>
      </AddConversation.Provider>
    </PickerScreen>
  );
}
