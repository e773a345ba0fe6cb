/*
 * Shows the archived conversations as a searchable list, newest message first. The query's items
 * feed a map by id, which the mute sheet and the row actions share, and the visible list, which a
 * search narrows. Typed text reaches the search through a deferred value, and the ids it finds are
 * then matched against the archived items. Errors and loading replace the list, while the mute
 * sheet is drawn in each state.
 */
import { useDeferredValue, useEffect, useMemo, useState } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useUser } from '@/chat/store/chat-store';
import { useDatabase } from '@/data/use-database';
import { COLUMN } from '@/platform/screen/screen-size';
import { ListSearch } from '@/ui/components/fields/ListSearch';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { RowGuard } from '@/ui/components/rows/RowGuard';
import { Blank } from '@/ui/components/waiting/Blank';
import { LoaderAnimation } from '@/ui/components/waiting/LoaderAnimation';
import { QueltText, SPACING_8, SPACING_16 } from '@/ui/design';
import { ConversationRow } from './ConversationRow';
import { type ConversationWithNotifications, useConversationsWithNotifications } from './home-conversations';
import { byNewestMessage } from './home-list';
import { useConversationSearch } from './use-conversation-search';
import { useMuteSheet } from './use-mute-sheet';
import { useRowActions } from './use-row-actions';
import { useUnreadCounts } from './use-unread-counts';

/** What the person has put away, and the groups that they have left. */
export function ArchivedConversationsScreen() {
  const { bottom } = useSafeAreaInsets();
  const userId = useUser()?.id;
  const { conversationsRepo } = useDatabase();
  const { conversationsWithNotifications, isLoading, error, refetch } = useConversationsWithNotifications({
    filterType: 'archived',
  });
  // Rows report only their id when they are pressed or swiped, so the actions and the mute sheet
  // need this map to get from an id to its conversation.
  const byId = useMemo(() => new Map(conversationsWithNotifications.map((item) => [item.id, item])), [conversationsWithNotifications]);
  const { counts, setRead } = useUnreadCounts(userId);
  const { chooseMute, muteSheet } = useMuteSheet(byId);
  // Neither startSelection nor mark is passed, as nothing can be selected here: the rows get
  // isSearchResult, which takes away their long press, and isSelection is false.
  const actions = useRowActions({ byId, chooseMute, setRead });

  const [text, setText] = useState('');
  // The field shows each keystroke at once, while the search may lag behind when rendering is
  // slow.
  const deferredText = useDeferredValue(text);
  const { isSearchActive, searchResults, handleSearch, clearSearch } = useConversationSearch({ conversationsRepo, userId });
  // Without braces, the arrow hands React whatever handleSearch returns. A returned function would
  // run as cleanup before the next text and on unmounting.
  useEffect(() => handleSearch(deferredText), [handleSearch, deferredText]);
  // The search may find conversations that aren't in this list, so its hits only filter it: hits a
  // and c over the items a and b leave a. Their order is that of the newest message, not that of
  // the search.
  const shown = useMemo(() => {
    const hits = new Set(searchResults.map(({ id }) => id));
    return byNewestMessage(
      isSearchActive ? conversationsWithNotifications.filter(({ id }) => hits.has(id)) : conversationsWithNotifications,
    );
  }, [isSearchActive, searchResults, conversationsWithNotifications]);

  // Emptying the text alone would reach the search only with the deferred value; clearSearch is
  // called in the same step.
  const clear = () => {
    setText('');
    clearSearch();
  };

  return (
    <ScreenFrame title="Archived" isList>
      {error ? (
        <QueltText BodyRegular role="alert" style={styles.note}>
          Error: Something went wrong
        </QueltText>
      ) : isLoading ? (
        <LoaderAnimation />
      ) : (
        <View style={styles.column}>
          <View style={styles.search}>
            <ListSearch placeholder="Search archived..." text={text} onChange={setText} onClear={clear} />
          </View>
          <FlatList<ConversationWithNotifications>
            data={shown}
            keyExtractor={({ id }) => id}
            renderItem={({ item }) => (
              <RowGuard what="chat">
                <ConversationRow
                  item={item}
                  localLatestMessage={null}
                  unreadCount={counts.get(item.id) ?? 0}
                  userId={userId ?? ''}
                  isSearchResult
                  isSelection={false}
                  selected={false}
                  actions={actions}
                />
              </RowGuard>
            )}
            refreshing={isLoading}
            onRefresh={refetch}
            keyboardShouldPersistTaps="handled"
            keyboardDismissMode="on-drag"
            showsVerticalScrollIndicator={false}
            contentContainerStyle={[styles.content, { paddingBottom: bottom }]}
            ListEmptyComponent={
              <Blank
                glyph="archive-fill"
                title="No archived conversations"
                text={isSearchActive ? `None of them matches “${text.trim()}”.` : 'Those that you archive are kept here, out of the way.'}
              />
            }
          />
        </View>
      )}
      {muteSheet}
    </ScreenFrame>
  );
}

/**
 * With flexGrow the content fills the list even when it has no rows, which gives the empty message
 * the full height.
 */
const styles = StyleSheet.create({
  column: { flex: 1, ...COLUMN },
  search: { paddingHorizontal: SPACING_16, paddingBottom: SPACING_8 },
  content: { flexGrow: 1, paddingTop: SPACING_8 },
  note: { flex: 1, textAlign: 'center', padding: SPACING_16 },
});
