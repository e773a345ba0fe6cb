import { FlashList, type FlashListRef } from '@shopify/flash-list';
import { memo, type ReactElement, type Ref, useCallback, useImperativeHandle, useMemo, useRef, useState } from 'react';
import { ActivityIndicator, View } from 'react-native';
import { anchorList } from '@/platform/screen/list-anchor';
import { useTheme } from '@/ui/design';
import './drawn-rows';
import { RowHeights, RowTable } from './RowTable';
import { type ListPosition, useListPlace } from './use-list-place';

type Row = { id: string; kind: string };

export type MessageListHandle = {
  scrollToNewest(isAnimated?: boolean): void;
  /** Brings the row to the middle. Tells whether it is there. */
  scrollToRow(id: string, isAnimated?: boolean): boolean;
};

type Props<Item extends Row> = {
  /** newest first */
  rows: Item[];
  /** The same function for as long as the same row looks the same. */
  renderRow: (row: Item) => ReactElement | null;
  /** Whether nothing is newer than the newest row: then somebody who reads there is taken along to what comes next. */
  reachesNewest: boolean;
  onMove: (position: ListPosition) => void;
  /** Both are called again and again while the reader is near the end; whoever loads knows whether there is more to come. */
  onNearOldest: () => void;
  onNearNewest: () => void;
  isLoadingOlder: boolean;
  ref?: Ref<MessageListHandle>;
};

const FROM_BOTTOM = { startRenderingFromBottom: true };
/** For a moment after a change of the rows the list doesn't follow the reader. Nobody flings further in that time. */
const DRAWN_AHEAD = 1000;
/** So many rows that have left the drawn part stay for a moment: the next change often brings them back. */
const KEPT = 20;
const FIRST_DRAW = { initialDrawBatchSize: 12 };
const keyOf = ({ id }: Row) => id;
const kindOf = ({ kind }: Row) => kind;

/**
 * A conversation from its oldest row down to its newest. It opens at the newest one, and keeps the reader's place while rows are added
 * at either end or change their height.
 */
function List<Item extends Row>({ rows, renderRow, isLoadingOlder, ref, ...reader }: Props<Item>) {
  const { colors } = useTheme();
  const list = useRef<FlashListRef<Item>>(null);
  const data = useMemo(() => [...rows].reverse(), [rows]);
  // What fits on the screen comes first; the rows above it are drawn in a step of their own.
  const [isSeen, setIsSeen] = useState(false);
  const shown = useRef(data);
  shown.current = data;
  const { look, settle, toNewest, toRow } = useListPlace({ listRef: list as never, newest: rows[0]?.id, ...reader });

  const ids = useMemo(() => data.map(keyOf), [data]);
  // Rows are drawn wherever one has become free; a screen reader has to hear them in their order.
  const order = useMemo(() => ({ 'aria-owns': ids.join(' ') }), [ids]);
  const [table] = useState(() => new RowTable(list as never));
  const anchor = useRef<() => void>(undefined);
  const placed = useCallback(() => {
    anchor.current ??= anchorList(list.current?.getNativeScrollRef(), table);
    anchor.current();
    table.remember();
    settle();
  }, [table, settle]);

  useImperativeHandle(
    ref,
    () => ({
      scrollToNewest: (isAnimated = true) => void toNewest(isAnimated),
      scrollToRow(id, isAnimated = true) {
        const index = shown.current.findIndex((row) => row.id === id);
        if (index >= 0) void toRow(index, isAnimated);
        return index >= 0;
      },
    }),
    [toNewest, toRow],
  );

  return (
    <FlashList
      ref={list}
      role="feed"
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
      onCommitLayoutEffect={placed}
      onScroll={look}
      scrollEventThrottle={16}
      keyboardDismissMode="interactive"
      keyboardShouldPersistTaps="handled"
      // Of one height whether it turns or not, so that nothing moves.
      ListHeaderComponent={
        <View style={{ height: 32, justifyContent: 'center' }}>
          {isLoadingOlder && <ActivityIndicator color={colors.blue} />}
          <RowHeights table={table} ids={ids} />
        </View>
      }
    />
  );
}

export const MessageList = memo(List) as typeof List;
