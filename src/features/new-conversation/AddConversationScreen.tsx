/*
 * Runs the picker in its direct mode, where a press on a person starts a chat instead of selecting
 * them. Two buttons above the contacts lead away from it, one to choosing the members of a group
 * and one to the contacts that can be invited. The group route gets an empty list of participants,
 * so that choice begins with nobody.
 */
import { useNavigation } from '@react-navigation/native';
import { useUser } from '@/chat/store/chat-store';
import { useRouteParams } from '@/navigation/route-params';
import { ROUTES } from '@/navigation/routes';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { AddConversation } from './AddConversation';

/** Where a chat with somebody new begins. */
export function AddConversationScreen() {
  const navigation = useNavigation();
  const { query } = useRouteParams<'addConversationScreen'>();
  // The route's query is also the provider's key. A route with another query therefore mounts a
  // fresh picker that starts from the new text and drops the state of the former one.
  return (
    <ScreenFrame title="New Message">
      <AddConversation.Provider key={query} conversationType="direct" currentUser={useUser()} initialSearchQuery={query}>
        <AddConversation.Container>
          <AddConversation.SearchBar />
          <AddConversation.ContactPermissionBanner />
          <AddConversation.CTAButtons>
            <AddConversation.CTAButton
              icon="person-2-fill"
              label="New Group"
              onPress={() => navigation.navigate(ROUTES.ADD_GROUP_MEMBERS_SCREEN, { participants: [] })}
            />
            <AddConversation.CTAButton
              icon="person-add-fill"
              label="Add a friend"
              onPress={() => navigation.navigate(ROUTES.INVITE_CONTACTS_SCREEN)}
            />
          </AddConversation.CTAButtons>
          <AddConversation.ContactsList />
        </AddConversation.Container>
      </AddConversation.Provider>
    </ScreenFrame>
  );
}
