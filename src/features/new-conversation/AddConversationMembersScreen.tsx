/*
 * Sends the people picked on this screen to the server as new participants of the conversation
 * that the route names. The picker inside the provider changes the selection,
 * `useSelectionOfScreen` hands it to this component, and the header action starts the mutation
 * with it. Success marks the cached conversation data as stale and leaves the screen; failure
 * shows an alert and stays here.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query';
import { RequestError } from '@/api/requests/api-client';
import { addParticipants } from '@/api/requests/participants-api';
import { useUser } from '@/chat/store/chat-store';
import { conversationKeys } from '@/data/conversations/conversation-queries';
import { useRouteParams } from '@/navigation/route-params';
import { alerts } from '@/platform/system/alerts';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { AddConversation } from './AddConversation';
import { useSelectionOfScreen } from './use-selection';

/** by the server's answer */
const REASONS: Record<number, string> = {
  403: 'Only admins add people to this group.',
  404: 'You are no longer in this group.',
};
/**
 * A 403 gives the sentence about admins. A 500, a request without a response (looked up as 0) and
 * an error of another kind find no entry and end in the connection advice.
 */
const reasonOf = (failure: unknown) =>
  (failure instanceof RequestError && REASONS[failure.response?.status ?? 0]) || 'Check your connection and try again.';

/** Picks more people for a conversation that exists. */
export function AddConversationMembersScreen() {
  const { selected } = useSelectionOfScreen();
  const goBack = useGoBack();
  // A missing id becomes an empty string, which keeps the action below disabled.
  const { conversationId = '' } = useRouteParams<'addConversationMembersScreen'>();
  const cache = useQueryClient();
  // With `always` the request is tried even while TanStack Query believes the device is offline,
  // so a press ends in the alert instead of pausing until the network returns.
  const { mutate: add, isPending } = useMutation({
    networkMode: 'always',
    mutationFn: () =>
      addParticipants(
        conversationId,
        selected.map(({ id }) => id),
      ),
    onSuccess() {
      // Neither refetch is awaited, so going back doesn't wait for the network.
      void cache.invalidateQueries({ queryKey: conversationKeys.one(conversationId) });
      void cache.invalidateQueries({ queryKey: conversationKeys.list() });
      goBack();
    },
    onError: (failure) => alerts.show("Couldn't add the members", reasonOf(failure)),
  });
  return (
    <ScreenFrame
      title="Add Members"
      subtitle={`${selected.length} members selected`}
      action={{ label: 'Add', isDisabled: !selected.length || isPending || !conversationId, onPress: () => add() }}
    >
      <AddConversation.Provider conversationType="add_members" currentUser={useUser()} conversationId={conversationId}>
        <AddConversation.Container>
          <AddConversation.SearchBar />
          <AddConversation.ContactsList />
        </AddConversation.Container>
      </AddConversation.Provider>
    </ScreenFrame>
  );
}
