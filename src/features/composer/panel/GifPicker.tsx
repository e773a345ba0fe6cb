/*
 * Shows a searchable two-column grid of GIFs, which starts with the featured ones and loads more
 * near its end. Typing restarts a timer, and when it runs out `load` asks for a fresh first page;
 * scrolling calls the same `load` with the items already there. Each call takes a number from a
 * shared counter, and an answer whose number is no longer the newest is thrown away. One cell at a
 * time is the grid's Tab stop, and it follows both focus and scrolling.
 */
import { FlashList } from '@shopify/flash-list';
import { Image } from 'expo-image';
import { type Ref, useEffect, useRef, useState } from 'react';
import { ActivityIndicator, StyleSheet, TextInput, View } from 'react-native';
import type { GifItem } from '@/chat/message-input-handle';
import { tabStop, useGroupKeys } from '@/platform/focus/group-keys';
import { Touchable } from '@/platform/screen/touchable';
import { iconPaths } from '@/ui/components/icons/drawings';
import { QueltText, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { loadGifs, PAGE } from './gif-service';

const PAUSE_MS = 500;
/**
 * Reports a cell as soon as it is seen, so the Tab stop doesn't lag behind the scrolling.
 */
const AT_ONCE = { minimumViewTime: 0 };

type Props = { onSelectGif: (gif: GifItem) => void; onInputFocus: () => void; searchInputRef?: Ref<TextInput> };
/**
 * `query` is what `items` were found with. It differs from the text in the field while somebody is
 * typing.
 */
type Found = { query: string; items: GifItem[]; hasMore: boolean; isLoading: boolean };

/** What people are sending just now, or what somebody looks for. Only the newest question's answer counts. */
export function GifPicker({ onSelectGif, onInputFocus, searchInputRef }: Props) {
  const { colors } = useTheme();
  const [text, setText] = useState('');
  // Loading from the start, so that the text for an empty list doesn't flash up before the first
  // answer.
  const [found, setFound] = useState<Found>({ query: '', items: [], hasMore: false, isLoading: true });
  const question = useRef(0);
  const grid = useRef<View>(null);
  useGroupKeys(grid);
  /** where the keyboard comes in: always one that is seen */
  const [stop, setStop] = useState(0);

  // An empty `before` starts a new list; the shown items as `before` ask for the next page. Their
  // number is the position, so with 40 GIFs shown the next request starts at 40.
  const load = async (query: string, before: GifItem[]) => {
    const own = ++question.current;
    // Keeps the old items while the new ones are on their way, so the grid doesn't go blank
    // between two searches.
    setFound((shown) => ({ ...shown, isLoading: true }));
    const items = await loadGifs(query, before.length);
    // Must come after the wait and before the state is set. If 'cat' took number 2 and 'dog'
    // number 3, a late answer for 'cat' compares 2 with 3 and ends here, leaving the loading sign
    // to 'dog'.
    if (own !== question.current) return;
    // After a failure the GIFs that are shown stay.
    setFound((shown) =>
      items
        ? { query, items: [...before, ...items], hasMore: items.length === PAGE, isLoading: false }
        : { ...shown, hasMore: false, isLoading: false },
    );
  };

  const isFirst = useRef(true);
  useEffect(() => {
    // The first load starts without the pause. After that, typing c, a, t with less than 500 ms
    // between the letters clears the timer twice and asks only for 'cat'. `load` needs no catch,
    // since `loadGifs` gives undefined for a failure.
    const timer = setTimeout(() => void load(text, []), isFirst.current ? 0 : PAUSE_MS);
    isFirst.current = false;
    return () => clearTimeout(timer);
  }, [text]);
  // After unmounting no answer has the newest number any more, so a request still under way sets
  // no state.
  useEffect(() => () => void question.current++, []);

  const { items, hasMore, isLoading, query } = found;
  return (
    <View style={styles.panel}>
      <View style={[styles.search, { backgroundColor: colors.fill_tertiary }]}>
        <Drawing path={iconPaths.search} width={18} height={18} color={colors.figure_secondary} />
        <TextInput
          ref={searchInputRef}
          aria-label="Search for GIFs"
          value={text}
          onChangeText={setText}
          onFocus={onInputFocus}
          placeholder="Search for GIFs..."
          placeholderTextColor={colors.figure_secondary}
          autoCapitalize="none"
          autoCorrect={false}
          style={[styles.input, { color: colors.figure_gray }]}
        />
      </View>
      <View ref={grid} style={styles.panel}>
        <FlashList
          data={items}
          extraData={stop}
          numColumns={2}
          keyExtractor={({ id }, at) => `${id}-${at}`}
          keyboardShouldPersistTaps="always"
          onEndReachedThreshold={0.3}
          onEndReached={() => {
            // Asks with the stored `query`, not the field's text, so that a page for half-typed
            // words isn't added to the GIFs of the last search. `isLoading` keeps a second call
            // from fetching the same position again. After a failure `hasMore` is false, so
            // scrolling asks no more until the text changes.
            if (hasMore && !isLoading) void load(query, items);
          }}
          viewabilityConfig={AT_ONCE}
          onViewableItemsChanged={({ viewableItems }) =>
            setStop((stop) => (viewableItems.some(({ index }) => index === stop) ? stop : (viewableItems[0]?.index ?? 0)))
          }
          renderItem={({ item, index }) => (
            <Touchable
              aria-label={`GIF: ${item.title}`}
              activeOpacity={0.8}
              tabIndex={tabStop(index === stop)}
              onFocus={() => setStop(index)}
              onPress={() => onSelectGif(item)}
              style={styles.cell}
            >
              <Image
                source={{ uri: item.url }}
                contentFit="cover"
                recyclingKey={item.url}
                style={[styles.gif, { backgroundColor: colors.fill_tertiary }]}
              />
            </Touchable>
          )}
          ListEmptyComponent={
            isLoading ? null : (
              <QueltText SubheadRegular color={colors.figure_secondary} style={styles.note}>
                {text ? 'No GIFs found for your search' : 'No trending GIFs available'}
              </QueltText>
            )
          }
          ListFooterComponent={
            isLoading ? <ActivityIndicator aria-label="Loading" color={colors.figure_secondary} style={styles.loader} /> : null
          }
          contentContainerStyle={styles.grid}
        />
      </View>
      <QueltText Caption2Regular color={colors.figure_secondary} style={styles.source}>
        Powered by Tenor
      </QueltText>
    </View>
  );
}

const styles = StyleSheet.create({
  panel: { flex: 1 },
  search: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: SPACING_8,
    height: 36,
    borderRadius: 10,
    marginHorizontal: SPACING_12,
    marginBottom: SPACING_8,
    paddingHorizontal: SPACING_12,
  },
  input: { flex: 1, minWidth: 0, height: '100%', fontFamily: 'Quelt-Regular', fontSize: 16, outlineStyle: 'solid', outlineWidth: 0 },
  grid: { paddingHorizontal: SPACING_8 },
  cell: { height: 108, padding: 4 },
  gif: { flex: 1, borderRadius: 8 },
  note: { textAlign: 'center', padding: SPACING_16 },
  loader: { padding: SPACING_12 },
  source: { textAlign: 'center', paddingVertical: 4 },
});
