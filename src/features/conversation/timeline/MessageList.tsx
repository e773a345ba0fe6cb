import { FlashList, type FlashListRef } from '@shopify/flash-list';
import { memo, type ReactElement, type Ref, useCallback, useMemo, useState } from 'react';
import { ActivityIndicator, View } from 'react-native';
import { useTheme } from '@/ui/design';
import './drawn-rows';
import './row-sizes';
import { RowHeights } from './RowTable';
import type { ListReader, ReadingPosition } from './reading-position';

type Row = { id: string; kind: string };

type Props<Item extends Row> = Omit<ListReader, 'newest'> & {
  place: ReadingPosition;
  /** newest first */
  rows: Item[];
  /** A new function renders every row again. */
  renderRow: (row: Item) => ReactElement | null;
  isLoadingOlder: boolean;
  /** above the oldest row, in the spinner's place */
  beginning?: ReactElement;
};

const FROM_BOTTOM = { startRenderingFromBottom: true };
/**
 * How far beyond the visible part rows are drawn, in points. For a moment after a change of the rows the list doesn't react to scrolling,
 * and nobody flings further in that time.
 */
const DRAWN_AHEAD = 1000;
/** How many rows outside the drawn part stay mounted, to be recycled: the next change often brings them back. */
const KEPT = 20;
const FIRST_DRAW = { initialDrawBatchSize: 12 };
const keyOf = ({ id }: Row) => id;
const kindOf = ({ kind }: Row) => kind;

/** A conversation from its oldest row down to its newest. It opens at the newest one; from then on `place` keeps its scroll position. */
function List<Item extends Row>({ place, rows, renderRow, isLoadingOlder, beginning, ...reader }: Props<Item>) {
  const { colors } = useTheme();
  const data = useMemo(() => [...rows].reverse(), [rows]);
  // The first render draws what fits on the screen, the next one the rows around it.
  const [isSeen, setIsSeen] = useState(false);
  place.update({ newest: rows[0]?.id, ...reader });

  const ids = useMemo(() => data.map(keyOf), [data]);
  // Recycled rows stand in the document in any order. This tells screen readers the right one.
  const order = useMemo(() => (ids.length ? { role: 'feed' as const, 'aria-owns': ids.join(' ') } : {}), [ids]);

  return (
    <FlashList
      ref={place.setList as Ref<FlashListRef<Item>>}
      tabIndex={0}
      {...order}
      data={data}
      keyExtractor={keyOf}
      getItemType={kindOf}
      renderItem={useCallback(({ item }: { item: Item }) => renderRow(item), [renderRow])}
      maintainVisibleContentPosition={FROM_BOTTOM}
      drawDistance={isSeen ? DRAWN_AHEAD : 0}
      onLoad={useCallback(() => void requestAnimationFrame(() => setIsSeen(true)), [])}
      maxItemsInRecyclePool={KEPT}
      overrideProps={FIRST_DRAW}
      onCommitLayoutEffect={place.afterLayout}
      onScroll={place.scrolled}
      scrollEventThrottle={16}
      keyboardDismissMode="interactive"
      keyboardShouldPersistTaps="handled"
      // The height is fixed, so that nothing moves when the spinner comes and goes.
      ListHeaderComponent={
        <View style={{ height: 32, justifyContent: 'center' }}>
          {isLoadingOlder ? <ActivityIndicator aria-label="Loading" color={colors.primary_accent_blue} /> : beginning}
          <RowHeights table={place.table} ids={ids} />
        </View>
      }
    />
  );
}

export const MessageList = memo(List) as typeof List;
