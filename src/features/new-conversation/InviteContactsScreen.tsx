/*
 * Shows the phone's contacts that can be invited; `showInvitees` switches on the list, which
 * without it draws nothing and doesn't start its own reading of the address book.
 */
import { useUser } from '@/chat/store/chat-store';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { AddConversation } from './AddConversation';
import { useDeviceContacts } from './InviteesList';

export function InviteContactsScreen() {
  // Uses the same cache entry as the list, so the subtitle and the rows go by one result.
  const { data: contacts } = useDeviceContacts();
  return (
    <ScreenFrame title="Invite Contacts" subtitle={contacts?.length ? 'These contacts are not on Mivra yet' : undefined}>
      <AddConversation.Provider conversationType="direct" currentUser={useUser()} showInvitees>
        <AddConversation.Container>
          <AddConversation.SearchBar />
          <AddConversation.InviteesList />
        </AddConversation.Container>
      </AddConversation.Provider>
    </ScreenFrame>
  );
}
