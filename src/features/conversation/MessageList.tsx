import { FlashList, type FlashListRef } from '@shopify/flash-list';
import { memo, type ReactElement, type Ref, useCallback, useImperativeHandle, useMemo, useRef } from 'react';
import { ActivityIndicator, type NativeScrollEvent, type NativeSyntheticEvent, View } from 'react-native';
import { useTheme } from '@/ui/design';

type Row = { id: string; kind: string };

/** Distances of what is visible from both ends, in points. */
export type ListPosition = { fromNewest: number; fromOldest: number };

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
  onScroll: (position: ListPosition) => void;
  onNearOldest: () => void;
  onNearNewest: () => void;
  isLoadingOlder: boolean;
  ref?: Ref<MessageListHandle>;
};

/** Rows are loaded this many visible heights before they would be seen missing. */
const AHEAD = 1.5;
const FOLLOWS = { startRenderingFromBottom: true, autoscrollToBottomThreshold: 0.2 };
const STAYS = { startRenderingFromBottom: true };
const FIRST_DRAW = { initialDrawBatchSize: 12 };
const keyOf = ({ id }: Row) => id;
const kindOf = ({ kind }: Row) => kind;

/**
 * A conversation from its oldest row down to its newest. It opens at the newest one, and keeps the reader's place while rows are added
 * at either end or change their height.
 */
function List<Item extends Row>(props: Props<Item>) {
  const { rows, renderRow, reachesNewest, onScroll, onNearOldest, onNearNewest, isLoadingOlder, ref } = props;
  const { colors } = useTheme();
  const list = useRef<FlashListRef<Item>>(null);
  const data = useMemo(() => [...rows].reverse(), [rows]);
  const shown = useRef(data);
  shown.current = data;

  useImperativeHandle(
    ref,
    () => ({
      scrollToNewest: (isAnimated = true) => void list.current?.scrollToEnd({ animated: isAnimated }),
      scrollToRow(id, isAnimated = true) {
        const index = shown.current.findIndex((row) => row.id === id);
        if (index < 0 || !list.current) return false;
        void list.current.scrollToIndex({ index, animated: isAnimated, viewPosition: 0.5 });
        return true;
      },
    }),
    [],
  );

  const scrolled = useCallback(
    ({ nativeEvent: { contentOffset, contentSize, layoutMeasurement } }: NativeSyntheticEvent<NativeScrollEvent>) => {
      const range = Math.max(contentSize.height - layoutMeasurement.height, 0);
      onScroll({ fromOldest: contentOffset.y, fromNewest: range - contentOffset.y });
    },
    [onScroll],
  );

  return (
    <FlashList
      ref={list}
      role="feed"
      data={data}
      keyExtractor={keyOf}
      getItemType={kindOf}
      renderItem={useCallback(({ item }: { item: Item }) => renderRow(item), [renderRow])}
      maintainVisibleContentPosition={reachesNewest ? FOLLOWS : STAYS}
      overrideProps={FIRST_DRAW}
      onStartReached={onNearOldest}
      onStartReachedThreshold={AHEAD}
      onEndReached={onNearNewest}
      onEndReachedThreshold={AHEAD}
      onScroll={scrolled}
      scrollEventThrottle={16}
      keyboardDismissMode="interactive"
      keyboardShouldPersistTaps="handled"
      // Of one height whether it turns or not, so that nothing moves.
      ListHeaderComponent={
        <View style={{ height: 32, justifyContent: 'center' }}>{isLoadingOlder && <ActivityIndicator color={colors.blue} />}</View>
      }
    />
  );
}

export const MessageList = memo(List) as typeof List;
