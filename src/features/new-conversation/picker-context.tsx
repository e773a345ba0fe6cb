/*
 * Gives the parts of the people picker one shared context: the search text, the kind of picker,
 * the selection and who is already taken. The selection itself lives in the chat store, and the
 * provider only reads it and passes taps on, so it outlasts the provider. Search text is local
 * state, handed out both as typed and deferred. The sets of existing partners and members are
 * derived from the conversations and the group.
 */
import { useQueryClient } from '@tanstack/react-query';
import { createContext, type ReactNode, useContext, useDeferredValue, useEffect, useMemo, useState } from 'react';
import { getChatUser, peopleKeys } from '@/api/queries/people-queries';
import { useConversationQuery } from '@/api/queries/server-conversation';
import type { ChatUser } from '@/chat/store/chat-state';
import { useChatStoreApi, useConversations } from '@/chat/store/chat-store';
import { log } from '@/platform/basics/log';
import { directPartners, isMemberNamed, membersOf, preselect, toggleParticipant } from './picker-rules';
import type { SelectableUser } from './selectable-user';
import { useSelection } from './use-selection';

/** "direct": a tap starts a conversation. The others: taps select people, for a new group or for one that exists. */
export type PickerType = 'direct' | 'group' | 'add_members';

export type AddConversationContextValue = {
  searchQuery: string;
  setSearchQuery(text: string): void;
  /** may lag behind while somebody types fast */
  deferredSearchQuery: string;
  conversationType: PickerType;
  /** who is selected, in that order */
  participants: SelectableUser[];
  toggleParticipant(user: SelectableUser | undefined): void;
  currentUser: ChatUser | null;
  /**
   * Filled for "direct" only; the other kinds get an empty set.
   */
  existingDirectConversationUserIds: Set<string>;
  existingConversationParticipantIds: Set<string>;
  /** Whoever is looked for is in the conversation already. */
  isMemberSought: boolean;
  showInvitees: boolean;
};

/**
 * Null means that no provider stands above, which the hook below turns into an error.
 */
const AddConversationContext = createContext<AddConversationContextValue | null>(null);

export function useAddConversationContext(): AddConversationContextValue {
  const value = useContext(AddConversationContext);
  if (!value) throw new Error('AddConversation compound components must be used within AddConversation.Provider');
  return value;
}

/** Selects the people with these ids, in their order; all of them or none of them. */
function usePreselection(ids: string[]) {
  const cache = useQueryClient();
  const store = useChatStoreApi();
  useEffect(() => {
    if (!ids.length) return;
    // Turned off by the cleanup, so people who arrive after the screen is gone, or after the ids
    // have changed, don't get into the selection.
    let isCurrent = true;
    const find = (id: string) => cache.fetchQuery({ queryKey: peopleKeys.user(id), queryFn: () => getChatUser({ id }) });
    // Promise.all keeps the order of the ids, whichever answer comes first. A single failed
    // request rejects the whole, and then nobody is selected.
    Promise.all(ids.map(find)).then(
      (people) => {
        if (isCurrent) preselect(store, people.filter(Boolean));
      },
      (failure) => log.error('Failed to load initial participants:', failure),
    );
    return () => {
      isCurrent = false;
    };
  }, [ids, cache, store]);
}

/**
 * One array for every render: a new `[]` each time would count as changed ids and run the effect
 * again.
 */
const NOBODY: string[] = [];

type Props = {
  conversationType: PickerType;
  currentUser: ChatUser | null;
  showInvitees?: boolean;
  /** the conversation that members are added to */
  conversationId?: string;
  /**
   * Keep the same array between renders. A new one with the same ids runs the preselection again
   * and brings back people who were taken out meanwhile.
   */
  initialParticipantIds?: string[];
  initialSearchQuery?: string;
  children: ReactNode;
};

export function AddConversationProvider({ conversationType, currentUser, showInvitees = false, conversationId, ...props }: Props) {
  const store = useChatStoreApi();
  const { selected: participants } = useSelection();
  const conversations = useConversations();
  const { data: group } = useConversationQuery(conversationId, conversationType === 'add_members');
  const [searchQuery, setSearchQuery] = useState(props.initialSearchQuery ?? '');
  const deferredSearchQuery = useDeferredValue(searchQuery);
  usePreselection(props.initialParticipantIds ?? NOBODY);

  const userId = currentUser?.id ?? '';
  const existingDirectConversationUserIds = useMemo(
    () => (conversationType === 'direct' ? directPartners(conversations, userId) : new Set<string>()),
    [conversations, userId, conversationType],
  );
  // Empty while there is no group. The memo keeps the set's identity, on which the context value
  // below depends.
  const existingConversationParticipantIds = useMemo(() => membersOf(group), [group]);
  const sought = deferredSearchQuery.trim();
  // The check for blank text is needed because every name includes the empty string: without it,
  // any member would count as sought.
  const isMemberSought = useMemo(() => sought !== '' && isMemberNamed(group, sought), [group, sought]);
  // Memoised so that the context's readers redraw when one of these values changes, not at each
  // render of the provider. `setSearchQuery` isn't among the dependencies, since React keeps a
  // state setter the same.
  const value = useMemo(
    () => ({
      searchQuery,
      setSearchQuery,
      deferredSearchQuery,
      conversationType,
      participants,
      toggleParticipant: (user: SelectableUser | undefined) => toggleParticipant(store, user),
      currentUser,
      existingDirectConversationUserIds,
      existingConversationParticipantIds,
      isMemberSought,
      showInvitees,
    }),
    [
      searchQuery,
      deferredSearchQuery,
      conversationType,
      participants,
      store,
      currentUser,
      existingDirectConversationUserIds,
      existingConversationParticipantIds,
      isMemberSought,
      showInvitees,
    ],
  );
  return <AddConversationContext value={value}>{props.children}</AddConversationContext>;
}
