import { type ReactNode, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { type ColorValue, View, type ViewProps } from 'react-native';
import { useFocusScope } from '@/platform/focus/focus-scope';
import Animated, { Extrapolation, interpolate, type SharedValue, useAnimatedStyle } from '@/platform/motion/motion';
import { usePressGuard } from '@/platform/motion/press-guard';
import { type SwipeableMethods, SwipeDirection, SwipeRow } from '@/platform/motion/swipe-row';
import { onBack } from '@/platform/screen/back';
import { Touchable } from '@/platform/screen/touchable';

/** One cell of a panel. */
export type SwipeAction = { comp?: ReactNode; color?: ColorValue; width?: number; onPress?: () => void };

type Side = 'left' | 'right';

type Props = {
  children?: ReactNode;
  /** The id of what the row shows. When a list recycles the row for another id, it closes at once. */
  rowId?: string;
  leftSwipeEnabled?: boolean;
  rightSwipeEnabled?: boolean;
  leftActions?: SwipeAction[];
  rightActions?: SwipeAction[];
};

const NONE: SwipeAction[] = [];
const CLOSING_DELAY = 150;

const widthOf = ({ width }: SwipeAction) => width || 80;

/** Slides a row aside and uncovers the actions behind it. A press on one runs it and closes the row. */
export default function SwipeableComponent({
  children,
  rowId,
  leftSwipeEnabled = true,
  rightSwipeEnabled = true,
  leftActions = NONE,
  rightActions = NONE,
}: Props) {
  const row = useRef<SwipeableMethods>(null);
  const content = useRef<View>(null);
  // Which panels are mounted. A closed row has none: that keeps long lists light, and hidden buttons out of the Tab order.
  const [shown, setShown] = useState<Side | 'both'>();
  const [keyboardSide, setKeyboardSide] = useState<Side>();
  const knownId = useRef(rowId);
  // The closing animation has a long, invisible tail. The row can be opened again during it.
  const isClosing = useRef(false);

  const dragged = useCallback(() => setShown('both'), []);
  const opened = useCallback((direction: SwipeDirection) => setShown(direction === SwipeDirection.RIGHT ? 'left' : 'right'), []);
  const close = useCallback(() => {
    isClosing.current = true;
    setKeyboardSide(undefined);
    row.current?.close();
  }, []);
  const closed = useCallback(() => {
    isClosing.current = false;
    setShown(undefined);
  }, []);

  useLayoutEffect(() => {
    if (knownId.current === rowId) return;
    knownId.current = rowId;
    if (!shown) return;
    row.current?.reset();
    close();
    closed();
  }, [rowId, shown, close, closed]);

  // Closes a row that is open when swiping is turned off.
  const isSwipeable = leftSwipeEnabled || rightSwipeEnabled;
  useEffect(() => {
    if (!isSwipeable) close();
  }, [isSwipeable, close]);

  useEffect(() => {
    if (!keyboardSide) return;
    return onBack(() => {
      close();
      return true;
    });
  }, [keyboardSide, close]);

  usePressGuard(content, shown !== undefined);

  // In browsers the arrow keys open the panels.
  const openByKey = (event: { key: string; altKey: boolean; metaKey: boolean; preventDefault(): void }) => {
    // Alt or Cmd with an arrow is the browser's "back".
    if (event.altKey || event.metaKey) return;
    const side = { ArrowRight: 'left', ArrowLeft: 'right' }[event.key] as Side | undefined;
    const isOffered = side === 'left' ? leftSwipeEnabled && leftActions.length > 0 : rightSwipeEnabled && rightActions.length > 0;
    if (!side || !isOffered || (shown && !isClosing.current)) return;
    event.preventDefault();
    isClosing.current = false;
    setShown(side);
    setKeyboardSide(side);
    if (side === 'left') row.current?.openLeft();
    else row.current?.openRight();
  };

  const panel = (side: Side, actions: SwipeAction[]) => (progress: SharedValue<number>) =>
    shown === side || shown === 'both' ? (
      <Panel
        side={side}
        actions={actions}
        progress={progress}
        hasKeyboard={keyboardSide === side}
        onPressed={() => setTimeout(close, CLOSING_DELAY)}
      />
    ) : (
      <View style={{ width: actions.reduce((sum, action) => sum + widthOf(action), 0) }} />
    );

  return (
    <View {...({ onKeyDown: openByKey } as ViewProps)}>
      <SwipeRow
        ref={row}
        friction={2}
        leftThreshold={15}
        rightThreshold={15}
        overshootLeft
        overshootRight
        overshootFriction={8}
        onSwipeableOpenStartDrag={dragged}
        onSwipeableOpen={opened}
        onSwipeableClose={closed}
        renderLeftActions={leftSwipeEnabled ? panel('left', leftActions) : undefined}
        renderRightActions={rightSwipeEnabled ? panel('right', rightActions) : undefined}
      >
        {/* A tap on an open row closes it and presses nothing in it. */}
        <View ref={content} style={{ pointerEvents: shown ? 'none' : 'auto' }}>
          {children}
        </View>
      </SwipeRow>
    </View>
  );
}

type PanelProps = { side: Side; actions: SwipeAction[]; progress: SharedValue<number>; hasKeyboard: boolean; onPressed: () => void };

function Panel({ side, actions, progress, hasKeyboard, onPressed }: PanelProps) {
  const box = useRef<View>(null);
  useFocusScope(box, hasKeyboard);
  return (
    <View ref={box} style={{ flexDirection: 'row', pointerEvents: 'auto' }}>
      {actions.map((action, at) => (
        <Cell
          key={at}
          action={action}
          progress={progress}
          from={widthOf(action) * actions.length * (side === 'left' ? -1 : 1)}
          onPressed={onPressed}
        />
      ))}
    </View>
  );
}

type CellProps = { action: SwipeAction; progress: SharedValue<number>; from: number; onPressed: () => void };

function Cell({ action, progress, from, onPressed }: CellProps) {
  const slide = useAnimatedStyle(
    () => ({
      opacity: interpolate(progress.get(), [0, 0.3, 1], [0, 0.75, 1], Extrapolation.CLAMP),
      transform: [{ translateX: interpolate(progress.get(), [0, 1], [from, 0], Extrapolation.CLAMP) }],
    }),
    [progress, from],
  );
  return (
    <Animated.View style={slide}>
      <Touchable
        activeOpacity={0.7}
        onPress={() => {
          action.onPress?.();
          onPressed();
        }}
        style={{
          flex: 1,
          alignItems: 'center',
          justifyContent: 'center',
          width: widthOf(action),
          paddingHorizontal: 12,
          backgroundColor: action.color || '#ccc',
          boxShadow: '0 2px 3px rgba(0, 0, 0, 0.1)',
        }}
      >
        {action.comp}
      </Touchable>
    </Animated.View>
  );
}
