/*
 * Puts the chat state and its groups of actions together into one zustand store and hands it to
 * components through a React context. Actions write through set, which merges the fields they
 * return into the state and wakes the subscribers. Components read through useChatStore, which
 * hands back the earlier value as long as the new one is equal; services and effects take the
 * store itself. Both need a ChatStoreProvider above them, which also resets the store when
 * personal data is cleared.
 */
import { createContext, type ReactNode, useCallback, useContext, useEffect, useRef, useState } from 'react';
import { createStore, type StoreApi, useStore } from 'zustand';
import { shallow } from 'zustand/shallow';
import type { Message } from '@/data/schema/messages';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { perObject } from '@/platform/basics/stable-list';
import type { ChatConversation, ChatMedia, ChatMessage } from '../chat-message';
import type { UserSession } from '../user-data';
import {
  type By,
  type Change,
  type ChatState,
  EMPTY_ARRAY,
  EMPTY_OBJECT,
  initialChatState,
  type NewConversationSettings,
  put,
} from './chat-state';
import { composerActions } from './composer-actions';
import { messageActions } from './message-actions';
import { reactionActions } from './reaction-actions';
import { searchActions } from './search-actions';
import { typingActions } from './typing-actions';

// There may be thousands, of which one has changed.
const copyOf = perObject((conversation: ChatConversation): ChatConversation => ({ ...conversation }));

/**
 * Most of these replace a whole field. Those that take an id lay one entry over the map with put,
 * so entries under other ids keep their identity.
 */
function screenActions(set: Change<ChatState>, get: () => ChatState) {
  return {
    /** Who is signed in, token and person in one step. Everything on screen that asks for either reads them here. */
    setSession: (session: UserSession | null) =>
      set(session ? { userToken: session.token, user: { ...session.user, id: session.user._id } } : { userToken: '', user: null }),
    setUser: (user: ChatState['user']) => set({ user }),
    setUserToken: (userToken: string) => set({ userToken }),
    // Returning the state itself makes zustand skip its subscribers, so setting the channel that
    // is already held wakes nobody.
    setChannel: (channel: ChatState['channel']) => set((state) => (state.channel === channel ? state : { channel })),
    getChannel: () => get().channel,
    setInboxChannel: (inboxChannel: ChatState['inboxChannel']) => set({ inboxChannel }),
    // The mapped array is new at each call. Readers of the list stay undisturbed only while its
    // entries are the same objects, since that is what the shallow comparison looks at.
    setConversations: (list: ChatConversation[]) => set({ conversations: list.map(copyOf) }),
    setActiveConversation: (activeConversation: ChatConversation | null) => set({ activeConversation }),
    // Looked up once, among the conversations held at this moment; a later setConversations
    // doesn't exchange the object. Null or an unknown id gives undefined.
    setActiveThread: (id: string | null) =>
      set(({ conversations }) => ({ activeThread: conversations.find((conversation) => conversation.id === id) })),
    setParticipants: (participants: unknown[]) => set({ participants }),
    getParticipants: () => get().participants,
    /** Changed only as a whole: writers lay one file's percent over the map that they read. */
    setMediaUploadProgress: (mediaUploadProgress: ChatState['mediaUploadProgress']) => set({ mediaUploadProgress }),
    getMediaUploadProgress: () => get().mediaUploadProgress,
    setScrollToMessage: (scrollToMessage: string | null) => set({ scrollToMessage }),
    setShowMessageOptionsFor: (showMessageOptionsFor: string) => set({ showMessageOptionsFor }),
    setReplyMessage: (id: string, value: unknown) => set((state) => ({ replyMessage: put(state.replyMessage, id, value) })),
    setLinkPreviews: (id: string, list: unknown[]) => set((state) => ({ linkPreviews: put(state.linkPreviews, id, list) })),
    setMedia: (id: string, list: ChatMedia[]) => set((state) => ({ media: put(state.media, id, list) })),
    // Null brings back the initial choices.
    setNewConversationSettings: (settings: NewConversationSettings | null) =>
      set({ newConversationSettings: settings ?? initialChatState.newConversationSettings }),
    setShouldTriggerSearch: (shouldTriggerSearch: boolean) => set({ shouldTriggerSearch }),
    /** Forgets everything: somebody else may sign in next. */
    reset: () => set(initialChatState),
  };
}

/**
 * A given initial state counts only for the start: reset goes back to initialChatState. It merges
 * that over the store, so the actions stay.
 */
export function createChatStore(initialState: ChatState = initialChatState) {
  // The groups are spread into one object, where a later one would silently replace an action of
  // the same name, so names must differ across groups. The casts show each group the data alone,
  // not the actions of the others.
  return createStore<ChatStore>()((set, get) => ({
    ...initialState,
    ...screenActions(set as Change<ChatState>, get),
    ...messageActions(set as Change<ChatState>),
    ...composerActions(set as Change<ChatState>, get),
    ...reactionActions(set as Change<ChatState>, get),
    ...typingActions(set as Change<ChatState>),
    ...searchActions(set as Change<ChatState>),
  }));
}

/**
 * Derived from what the groups return, so a new action in a group shows up here by itself. A new
 * group has to be added both here and in createChatStore.
 */
export type ChatStore = ChatState &
  ReturnType<typeof screenActions> &
  ReturnType<typeof messageActions> &
  ReturnType<typeof composerActions> &
  ReturnType<typeof reactionActions> &
  ReturnType<typeof typingActions> &
  ReturnType<typeof searchActions>;
export type ChatStoreApi = StoreApi<ChatStore>;

/**
 * Null stands for a missing provider, which useChatStoreApi turns into an error.
 */
const ChatStoreContext = createContext<ChatStoreApi | null>(null);

/**
 * A given store wins over initialState, which is then ignored.
 */
type ChatStoreProps = { children: ReactNode; initialState?: ChatState; store?: ChatStoreApi };

export function ChatStoreProvider({ children, initialState, store: given }: ChatStoreProps) {
  // The initializer runs for the first drawing only. Another store or initialState passed later is
  // not taken up, and the store lives as long as the provider.
  const [store] = useState(() => given ?? createChatStore(initialState));
  // What onClearPersonalData returns becomes the cleanup of the effect. The state is read only
  // when the step runs.
  useEffect(() => onClearPersonalData('chat store', () => store.getState().reset()), [store]);
  return <ChatStoreContext value={store}>{children}</ChatStoreContext>;
}

/** The store itself, for services and effects that read it without being drawn anew. */
export function useChatStoreApi(): ChatStoreApi {
  const store = useContext(ChatStoreContext);
  if (!store) throw new Error('Missing ChatStoreProvider');
  return store;
}

/** Draws the component anew only when the selected value changes. */
export function useChatStore<Value>(selector: (state: ChatStore) => Value, equal: (a: Value, b: Value) => boolean = shallow): Value {
  // Holds the value handed out last. A selector that builds a new array, say ["a", "b"] twice in a
  // row, gets the first one back, so React sees no change. Shallow goes one level deep: equal
  // entries that are new objects still count as a change.
  const last = useRef<{ value: Value }>(undefined);
  return useStore(useChatStoreApi(), (state) => {
    const value = selector(state);
    if (last.current && equal(last.current.value, value)) return last.current.value;
    last.current = { value };
    return value;
  });
}

export const useUser = () => useChatStore((state) => state.user);
export const useUserToken = () => useChatStore((state) => state.userToken);
/** @public */
export const useSetUser = () => useChatStore((state) => state.setUser);
/** @public */
export const useSetUserToken = () => useChatStore((state) => state.setUserToken);
export const useConversations = () => useChatStore((state) => state.conversations);
export const useSetConversations = () => useChatStore((state) => state.setConversations);
/**
 * Without an id, or for a conversation with no messages held, this gives the shared empty array,
 * which must not be changed in place.
 */
export const useMessages = (conversationId?: string): ChatMessage[] =>
  useChatStore((state) => (conversationId && state.messages[conversationId]) || EMPTY_ARRAY);
export const useSetMessages = () => useChatStore((state) => state.setMessages);
/** @public */
export const useSetHistoryMessages = () => useChatStore((state) => state.setHistoryMessages);
export const useActiveConversation = () => useChatStore((state) => state.activeConversation);
export const useSetActiveConversation = () => useChatStore((state) => state.setActiveConversation);
/**
 * Names by user id, with the shared empty object when nobody is typing or no id is given.
 */
export const useTypingUsers = (conversationId?: string): By<string> =>
  useChatStore((state) => (conversationId && state.typingUsers[conversationId]) || EMPTY_OBJECT);
/** @public */
export const useUpdateMessageStatus = () => {
  // Actions are made once with the store, so this reference stays the same and the callback below
  // keeps its identity from one drawing to the next.
  const setMessage = useChatStore((state) => state.setMessage);
  return useCallback(
    (conversationId: string, messageId: string, status: Message['status']) =>
      setMessage(conversationId, messageId, (message) => ({ ...message, status })),
    [setMessage],
  );
};
