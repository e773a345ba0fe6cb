/*
 * Searches conversations and messages together and hands the hits to the home list as sections.
 * `HomeSearch` keeps the state outside React: typed text passes through a `TypedQuestion` to
 * `answer`, which publishes to the listeners. `useUnifiedHomeSearch` subscribes a component to it,
 * renews its scope after each render and orders the sections. `useHomeSearch` connects that with
 * the shared search text, the database and the listed conversations, and has found messages
 * checked again when the watcher reports.
 */
import { useDeferredValue, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { StoredConversations } from '@/data/conversations/stored-conversations';
import type { MessageWithRelations } from '@/data/messages/message-reader';
import type { StoredMessages } from '@/data/messages/stored-messages';
import type { ConversationHit } from '@/data/search/conversation-search';
import { getOrderedSectionsByRelevance } from '@/data/search/match-strength';
import { TypedQuestion } from '@/data/search/typed-question';
import { type SearchKind, useLazySearch } from '@/data/search/use-lazy-search';
import { useDatabase } from '@/data/use-database';
import { watchMessages } from '@/data/watched-query';
import { useHomeSearchText } from '@/navigation/home-search';
import { log } from '@/platform/basics/log';
import { useSight } from '@/platform/screen/sight';
import type { ConversationWithNotifications } from './home-conversations';
import { buildSearchList } from './home-list';

const LIMIT = 50;
/**
 * One shared array, so that empty results keep their identity between renders and memos that
 * depend on them aren't worked out anew.
 */
const NOTHING: never[] = [];
const NO_TITLES: Record<string, string> = {};
const KINDS: SearchKind[] = ['conversations', 'messages'];

export type HomeSearchScope = {
  conversationsRepo: Pick<StoredConversations, 'searchConversations'> | null;
  messagesRepo: Pick<StoredMessages, 'searchMessages' | 'getMessagesByIds'> | null;
  userId: string | undefined;
  /** Only these conversations and their messages are found. Without any, all are. */
  allowedConversationIds?: string[];
};

type HomeSearchState = {
  isSearchActive: boolean;
  searchQuery: string;
  conversationResults: ConversationHit[];
  messageResults: MessageWithRelations[];
};

const IDLE: HomeSearchState = { isSearchActive: false, searchQuery: '', conversationResults: NOTHING, messageResults: NOTHING };

/**
 * Its operations are arrow functions in fields, because they are handed to React and to effects
 * without their object. Their identity stays the same for the life of the instance.
 */
export class HomeSearch {
  /**
   * Replaced from outside and read only when a question is answered or a refresh begins. Until
   * repositories and a user are set, any question leaves the search idle.
   */
  scope: HomeSearchScope = { conversationsRepo: null, messagesRepo: null, userId: undefined };
  private state = IDLE;
  private readonly question = new TypedQuestion((text, isWanted) => this.answer(text, isWanted));
  private readonly listeners = new Set<() => void>();

  getState = () => this.state;

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  };

  /**
   * `question` has to be declared above, as its `cancel` is read here while the instance is being
   * made.
   */
  handleSearch = Object.assign((text: string) => this.question.type(text), { cancel: this.question.cancel });

  clearSearch = () => {
    // The pending question goes first; otherwise its answer could be published over the idle
    // state.
    this.question.drop();
    this.publish(IDLE);
  };

  /** What was deleted or corrected since it was found isn't shown as it was. */
  refresh = async () => {
    const { messageResults } = this.state;
    const stored = (await this.scope.messagesRepo?.getMessagesByIds(messageResults.map(({ id }) => id))) ?? [];
    const texts = new Map(stored.map((message) => [message.id, message]));
    // Goes by the ids found, so the ranking stays. An id that is no longer stored, or whose
    // content is empty, drops out.
    const current = messageResults.flatMap(({ id }) => texts.get(id) ?? []).filter(({ content }) => content);
    // Compared place by place: with `two`, `one` found and the first one deleted, `one` now stands
    // against `two`, which counts as a change.
    const isSame = messageResults.every(({ content }, at) => content === current[at]?.content);
    // If another answer has replaced the results during the read, this refresh is about an old
    // list and is given up.
    if (!isSame && messageResults === this.state.messageResults) this.publish({ messageResults: current });
  };

  private publish(change: Partial<HomeSearchState>) {
    // A new object at each change, since `useSyncExternalStore` compares by identity.
    this.state = { ...this.state, ...change };
    // Goes over a copy, so that listeners may unsubscribe or subscribe while they are being
    // called.
    for (const listener of [...this.listeners]) listener();
  }

  private async answer(searchQuery: string, isWanted: () => boolean) {
    const query = searchQuery.trim();
    const { conversationsRepo, messagesRepo, userId, allowedConversationIds } = this.scope;
    // Published without asking the database, so that blank text empties the results.
    if (!query || !userId || !conversationsRepo || !messagesRepo) return this.publish({ ...IDLE, searchQuery });
    const allowed = allowedConversationIds?.length ? new Set(allowedConversationIds) : undefined;
    let results: Pick<HomeSearchState, 'conversationResults' | 'messageResults'>;
    try {
      // Both run side by side, and a failure of either leaves both kinds empty.
      const [conversations, hits] = await Promise.all([
        conversationsRepo.searchConversations(query, userId, LIMIT),
        messagesRepo.searchMessages(query, undefined, LIMIT),
      ]);
      // Spares the second read when the question has been overtaken.
      if (!isWanted()) return;
      // The lookup needn't keep the order of the ids, so messages are put in a map and picked in
      // the order of the hits.
      const messages = new Map((await messagesRepo.getMessagesByIds(hits.map(({ id }) => id))).map((message) => [message.id, message]));
      results = {
        conversationResults: conversations.filter(({ id }) => !allowed || allowed.has(id)),
        messageResults: hits
          .flatMap(({ id }) => messages.get(id) ?? [])
          .filter(({ conversationId }) => !allowed || allowed.has(conversationId)),
      };
    } catch (failure) {
      log.error('[useUnifiedHomeSearch] Failed to run unified search:', failure);
      results = { conversationResults: NOTHING, messageResults: NOTHING };
    }
    // Published only with the results: while the index is still being made, an empty list would say "Nothing found".
    if (isWanted()) this.publish({ searchQuery, isSearchActive: true, ...results });
  }
}

type HomeSearchInputs = HomeSearchScope & {
  /** the titles that the list shows, by conversation */
  conversationPrimaryTextById?: Record<string, string>;
};

/** The chats home's one search field: conversations and messages together. */
export function useUnifiedHomeSearch(inputs: HomeSearchInputs) {
  const { conversationPrimaryTextById: titles = NO_TITLES, ...scope } = inputs;
  const [search] = useState(() => new HomeSearch());
  const state = useSyncExternalStore(search.subscribe, search.getState);
  useLazySearch(KINDS);
  // Without a dependency list it runs after each render. It is declared before the effect in
  // `useHomeSearch` that asks the question, so that one finds the scope already renewed.
  useEffect(() => {
    search.scope = scope;
  });
  useEffect(() => search.handleSearch.cancel, [search]);

  const { isSearchActive, searchQuery, conversationResults, messageResults } = state;
  const orderedSections = useMemo(() => {
    if (!isSearchActive) return NOTHING;
    return getOrderedSectionsByRelevance(
      searchQuery,
      conversationResults.flatMap(({ id, name }) => titles[id] || name || []),
      messageResults.flatMap(({ content }) => content || []),
    );
  }, [isSearchActive, searchQuery, conversationResults, messageResults, titles]);

  const { handleSearch, clearSearch, refresh } = search;
  return { ...state, orderedSections, handleSearch, clearSearch, refresh };
}

const setText = (text: string) => useHomeSearchText.setState({ text });

type Listed = { items: ConversationWithNotifications[]; byId: Map<string, ConversationWithNotifications>; userId: string | undefined };

/** The search field over the listed conversations and their messages. `hits` is null while nothing is searched. */
export function useHomeSearch({ items, byId, userId }: Listed) {
  const { powerSync, conversationsRepo, messagesRepo } = useDatabase();
  const text = useHomeSearchText((state) => state.text);
  const deferredText = useDeferredValue(text);
  // While nothing is searched, thousands of chats needn't be gone through for it at every message.
  const listed = text ? items : NOTHING;
  const search = useUnifiedHomeSearch({
    conversationsRepo,
    messagesRepo,
    userId,
    allowedConversationIds: useMemo(() => listed.map(({ id }) => id), [listed]),
    conversationPrimaryTextById: useMemo(() => Object.fromEntries(listed.map(({ id, name }) => [id, name])), [listed]),
  });
  const { handleSearch, clearSearch, refresh, isSearchActive, searchQuery, conversationResults, messageResults, orderedSections } = search;
  // Also runs on mounting, so text already in the shared store is searched for at once.
  useEffect(() => handleSearch(deferredText), [handleSearch, deferredText]);

  const { untilSeen } = useSight();
  const hasMessages = messageResults.length > 0;
  // Depends on whether there are messages, not on the list itself; otherwise each refresh that
  // changes the list would restart the watching.
  useEffect(() => (hasMessages ? watchMessages(powerSync, untilSeen, refresh) : undefined), [hasMessages, powerSync, untilSeen, refresh]);

  const query = searchQuery.trim();
  const hits = useMemo(
    // An emptied field brings the list back at once, without the pause in which somebody may go on typing.
    () => (isSearchActive && query && text ? buildSearchList({ conversationResults, messageResults, orderedSections }, byId) : null),
    [isSearchActive, query, text, conversationResults, messageResults, orderedSections, byId],
  );
  const clear = () => {
    // Emptying the text alone hides the hits; `clearSearch` also drops a question under way and
    // resets the state.
    setText('');
    clearSearch();
  };
  return { text, setText, clear, query, hits };
}
