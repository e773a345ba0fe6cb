/*
 * Shows the home list with its search, selection and archive row. Until the query has loaded, a
 * snapshot from earlier can stand in for its items; after that the items are split into archived
 * and visible ones, and the visible ones are sorted. Search, mute sheet and row actions work on
 * the same items through a map by id. Once loaded, the sorted list and its counts are handed over
 * as the next snapshot.
 */
import { useNavigation } from '@react-navigation/native';
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo, useRef, useState } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { useSetConversations, useUser } from '@/chat/store/chat-store';
import { conversationKeys } from '@/data/conversations/conversation-queries';
import { ROUTES } from '@/navigation/routes';
import { events } from '@/platform/basics/events';
import { useListKeys } from '@/platform/focus/group-keys';
import { onBack } from '@/platform/screen/back';
import { COLUMN, useIsLow } from '@/platform/screen/screen-size';
import { useSight } from '@/platform/screen/sight';
import { ListSearch } from '@/ui/components/fields/ListSearch';
import { QueltText, SPACING_8, SPACING_16 } from '@/ui/design';
import { ArchivedConversationsButton } from './ArchivedConversationsButton';
import { HomeEntry } from './HomeEntry';
import { FirstStep, NoHits } from './home-blanks';
import { useConversationsWithNotifications } from './home-conversations';
import { conversationEntry, type HomeSearchListItem, isInArchive, sortHomeList } from './home-list';
import { type HomeSnapshot, keepHomeSnapshot } from './home-snapshot';
import { useHomeSearch } from './use-home-search';
import { useMuteSheet } from './use-mute-sheet';
import { useRowActions } from './use-row-actions';
import { useUnreadCounts } from './use-unread-counts';

type Props = {
  isSelection: boolean;
  setIsSelection: (isSelection: boolean) => void;
  /** what to show until the database answers */
  snapshot: HomeSnapshot | null;
};

/**
 * How long the list and its counts must stay unchanged before a snapshot is kept.
 */
const SNAPSHOT_DELAY_MS = 250;

/** The person's conversations, and one search over them and their messages. */
export function ChatContainer({ isSelection, setIsSelection, snapshot }: Props) {
  const userId = useUser()?.id;
  const { conversations, conversationsWithNotifications, isLoading, error, refetch } = useConversationsWithNotifications({
    filterType: 'with-archive',
  });
  const cache = useQueryClient();
  const navigation = useNavigation();

  // Without a snapshot this is false even during loading, and the list then uses what the query
  // has so far.
  const isWaiting = isLoading && snapshot !== null;
  const all = isWaiting ? snapshot.items : conversationsWithNotifications;
  // Covers the archived conversations too, because the search below runs over all items and its
  // hits need the same actions.
  const byId = useMemo(() => new Map(all.map((item) => [item.id, item])), [all]);
  const archived = useMemo(() => all.filter((item) => isInArchive(item, userId)), [all, userId]);
  const sorted = useMemo(
    () =>
      sortHomeList(
        all.filter((item) => !isInArchive(item, userId)),
        userId,
      ),
    [all, userId],
  );
  const homeList = useMemo(() => sorted.map(conversationEntry), [sorted]);

  const setConversations = useSetConversations();
  // The store gets the query's own conversations, not the items of the snapshot.
  useEffect(() => setConversations(conversations), [conversations, setConversations]);
  // After the database has been set up anew, cached results may no longer match it, so they are
  // marked as stale. The value returned by events.on serves as the effect's cleanup.
  useEffect(
    () =>
      events.on('databaseReinitialized', () => {
        void cache.invalidateQueries({ queryKey: conversationKeys.withParticipants });
      }),
    [cache],
  );

  const isLow = useIsLow();
  const list = useRef<View>(null);
  useListKeys(list);
  const search = useHomeSearch({ items: all, byId, userId });
  const { counts, setRead } = useUnreadCounts(userId, snapshot?.unread);
  const { chooseMute, muteSheet } = useMuteSheet(byId);
  const [marked, setMarked] = useState<string[]>([]);
  // Replaces the marks instead of adding to them, since leaving the selection with the back button
  // keeps the old ids in the state.
  const startSelection = (id: string) => {
    setMarked([id]);
    setIsSelection(true);
  };
  // Toggles one id. With a and b marked, b leaves a, and c gives a, b and c; a shorter list after
  // filtering shows that the id was marked. Removing the last mark also ends the selection.
  const mark = (id: string) => {
    const others = marked.filter((one) => one !== id);
    const next = others.length < marked.length ? others : [...marked, id];
    setMarked(next);
    setIsSelection(next.length > 0);
  };
  const sight = useSight();
  // Listens only during a selection. If this screen isn't in sight, the handler returns false and
  // leaves the selection alone; otherwise it ends the selection and returns true.
  useEffect(() => {
    if (!isSelection) return;
    return onBack(() => {
      if (!sight.isSeen()) return false;
      setIsSelection(false);
      return true;
    }, true);
  }, [isSelection, setIsSelection, sight]);
  const actions = useRowActions({ byId, startSelection, mark, chooseMute, setRead });

  // A conversation without an entry in counts adds 0: counts of 2, none and 3 give 5.
  const archivedNow = {
    archivedCount: archived.length,
    archivedUnreadCount: archived.reduce((sum, { id }) => sum + (counts.get(id) ?? 0), 0),
  };
  // Its row has its place from the start: whatever came above the list later would push it down.
  const { archivedCount, archivedUnreadCount } = isWaiting ? snapshot : archivedNow;
  // Each change restarts the timer, so a burst of updates leads to one save with the last values.
  // Nothing is saved during loading, when the list may still be the snapshot itself. The two
  // numbers are dependencies in place of their object, which is new in every render and would
  // restart the timer each time.
  useEffect(() => {
    if (isLoading || !userId) return;
    const timer = setTimeout(keepHomeSnapshot, SNAPSHOT_DELAY_MS, userId, sorted, counts, { archivedCount, archivedUnreadCount });
    return () => clearTimeout(timer);
  }, [isLoading, userId, sorted, counts, archivedCount, archivedUnreadCount]);

  // Stands after the last hook, because React needs the same hooks in the same order in every
  // render.
  if (error)
    return (
      <QueltText BodyRegular role="alert" style={styles.error}>
        Error: Something went wrong
      </QueltText>
    );
  // Null means that no search is on; an empty list is a search without hits, which shows NoHits
  // instead of the home list.
  const isSearch = search.hits !== null;
  const searchBox = (
    <View style={styles.search}>
      <ListSearch placeholder="Search" text={search.text} onChange={search.setText} onClear={search.clear} />
    </View>
  );
  // On a low screen the search box moves into the list's header and scrolls away with it. A search
  // hides the archive row and the selection, but keeps the marks. An empty home list shows the
  // first step only after loading and if nothing is archived.
  return (
    <View style={styles.column}>
      {!isLow && searchBox}
      <View ref={list} style={styles.list}>
        <FlatList<HomeSearchListItem>
          data={search.hits ?? homeList}
          keyExtractor={({ id }) => id}
          renderItem={({ item }) => (
            <HomeEntry
              entry={item}
              userId={userId ?? ''}
              unreadCount={item.type === 'conversation' ? (counts.get(item.conversation.id) ?? 0) : 0}
              isSearchResult={isSearch}
              isSelection={!isSearch && isSelection}
              selected={!isSearch && isSelection && marked.includes(item.id)}
              actions={actions}
            />
          )}
          initialNumToRender={12}
          maxToRenderPerBatch={10}
          windowSize={7}
          refreshing={isLoading}
          onRefresh={refetch}
          keyboardShouldPersistTaps="handled"
          keyboardDismissMode="on-drag"
          showsVerticalScrollIndicator={false}
          contentContainerStyle={styles.content}
          ListHeaderComponent={
            <>
              {isLow && searchBox}
              {!isSearch && (
                <ArchivedConversationsButton
                  archivedCount={archivedCount}
                  unreadCount={archivedUnreadCount}
                  onPress={() => navigation.navigate(ROUTES.ARCHIVED_CONVERSATIONS_SCREEN)}
                />
              )}
            </>
          }
          ListEmptyComponent={isSearch ? <NoHits query={search.query} /> : isLoading || archived.length > 0 ? null : <FirstStep />}
        />
      </View>
      {muteSheet}
    </View>
  );
}

const styles = StyleSheet.create({
  column: { flex: 1, ...COLUMN },
  search: { paddingHorizontal: SPACING_16, paddingBottom: SPACING_8 },
  list: { flex: 1 },
  content: { flexGrow: 1 },
  error: { flex: 1, textAlign: 'center', padding: SPACING_16 },
});
