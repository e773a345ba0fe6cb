import { useNavigation } from '@react-navigation/native';
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo, useState } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { conversationKeys } from '@/api/queries/conversation-queries';
import { isListed, useConversationsWithNotifications } from '@/api/queries/conversations-with-notifications';
import { useSetConversations, useUser } from '@/chat/store/chat-store';
import { useMuteEnds } from '@/features/mute/use-conversation-mute';
import { ROUTES } from '@/navigation/routes';
import { events } from '@/platform/basics/events';
import { SearchBox } from '@/ui/components/fields/SearchBox';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';
import { ArchivedConversationsButton } from './ArchivedConversationsButton';
import { HomeEntry } from './HomeEntry';
import { FirstStep, NoHits } from './home-blanks';
import { conversationEntries, firstMuteEnd, type HomeListEntry, ownParticipant, sortHomeList } from './home-list';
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

const SNAPSHOT_DELAY_MS = 250;

/** The person's conversations, and one search over them and their messages. */
export function ChatContainer({ isSelection, setIsSelection, snapshot }: Props) {
  const { colors } = useTheme();
  const userId = useUser()?.id;
  const { conversations, conversationsWithNotifications, rawNotificationsData, isLoading, error, refetch } =
    useConversationsWithNotifications({ filterType: 'all' });
  const cache = useQueryClient();
  const navigation = useNavigation();

  const isWaiting = isLoading && snapshot !== null;
  const items = useMemo(
    () => (isWaiting ? snapshot.items : conversationsWithNotifications.filter((item) => !ownParticipant(item, userId)?.isArchived)),
    [isWaiting, snapshot, conversationsWithNotifications, userId],
  );
  const archived = useMemo(
    () => conversationsWithNotifications.filter((item) => ownParticipant(item, userId)?.isArchived),
    [conversationsWithNotifications, userId],
  );
  const hasArchive = archived.length > 0 || conversations.some((conversation) => userId && isListed(conversation, userId, 'archived'));
  const byId = useMemo(() => new Map(items.map((item) => [item.id, item])), [items]);
  const sorted = useMemo(() => sortHomeList(items, userId), [items, userId]);
  const [toEntries] = useState(conversationEntries);
  const homeList = useMemo(() => toEntries(sorted), [toEntries, sorted]);

  const setConversations = useSetConversations();
  useEffect(() => setConversations(conversations), [conversations, setConversations]);
  useEffect(
    () =>
      events.on('databaseReinitialized', () => {
        void cache.invalidateQueries({ queryKey: conversationKeys.withParticipants });
      }),
    [cache],
  );

  const search = useHomeSearch({ items, byId, userId });
  const { counts, setRead } = useUnreadCounts(userId, rawNotificationsData, snapshot?.unread);
  const { chooseMute, muteSheet } = useMuteSheet(byId);
  const actions = useRowActions({ byId, startSelection: () => setIsSelection(true), chooseMute, setRead });
  useMuteEnds(useMemo(() => firstMuteEnd(conversations, userId), [conversations, userId]));

  useEffect(() => {
    if (isLoading || !userId) return;
    const timer = setTimeout(keepHomeSnapshot, SNAPSHOT_DELAY_MS, userId, sorted, counts);
    return () => clearTimeout(timer);
  }, [isLoading, userId, sorted, counts]);

  if (error)
    return (
      <QueltText BodyRegular role="alert" style={styles.error}>
        Error: Something went wrong
      </QueltText>
    );
  const isSearch = search.hits !== null;
  return (
    <View style={styles.column}>
      <SearchBox
        placeholder="Search"
        searchText={search.text}
        onChangeText={search.setText}
        onClose={search.clear}
        containerStyle={[styles.search, { backgroundColor: colors.fill_secondary, borderColor: colors.fill_secondary }]}
      />
      <FlatList<HomeListEntry>
        data={search.hits ?? homeList}
        keyExtractor={({ id }) => id}
        renderItem={({ item, index }) => (
          <HomeEntry
            entry={item}
            userId={userId ?? ''}
            unreadCount={item.type === 'conversation' ? (counts.get(item.conversation.id) ?? 0) : 0}
            isSearchResult={isSearch}
            isSelection={!isSearch && isSelection}
            selected={!isSearch && isSelection && index === 0}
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
          !isSearch && hasArchive ? (
            <ArchivedConversationsButton
              unreadCount={archived.reduce((sum, { id }) => sum + (counts.get(id) ?? 0), 0)}
              onPress={() => navigation.navigate(ROUTES.ARCHIVED_CONVERSATIONS_SCREEN as never)}
            />
          ) : null
        }
        ListEmptyComponent={isSearch ? <NoHits query={search.query} /> : isLoading || hasArchive ? null : <FirstStep />}
      />
      {muteSheet}
    </View>
  );
}

const styles = StyleSheet.create({
  column: { flex: 1, width: '100%', maxWidth: 720, alignSelf: 'center' },
  search: { minHeight: 42, height: 42, borderRadius: 36, marginHorizontal: SPACING_16, marginBottom: SPACING_8 },
  content: { flexGrow: 1 },
  error: { flex: 1, textAlign: 'center', padding: SPACING_16 },
});
