import { type ReactNode, useRef, useState } from 'react';
import { type ColorValue, View } from 'react-native';
import ReanimatedSwipeable, { type SwipeableMethods } from 'react-native-gesture-handler/ReanimatedSwipeable';
import Animated, { Extrapolation, interpolate, type SharedValue, useAnimatedStyle } from 'react-native-reanimated';
import { Touchable } from '@/platform/touchable';

/** One cell of a panel. */
export type SwipeAction = { comp?: ReactNode; color?: ColorValue; width?: number; onPress?: () => void };

type Side = 'left' | 'right';

type Props = {
  children?: ReactNode;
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
  leftSwipeEnabled = true,
  rightSwipeEnabled = true,
  leftActions = NONE,
  rightActions = NONE,
}: Props) {
  const row = useRef<SwipeableMethods>(null);
  // Closed rows hold no cells: lists stay light, and the keyboard doesn't land behind a row.
  const [isMoved, setMoved] = useState(false);

  const panel = (side: Side, actions: SwipeAction[]) => (progress: SharedValue<number>) => {
    if (!isMoved) return <View style={{ width: actions.reduce((sum, action) => sum + widthOf(action), 0) }} />;
    return (
      <View style={{ flexDirection: 'row' }}>
        {actions.map((action, at) => (
          <Cell
            // biome-ignore lint/suspicious/noArrayIndexKey: the cells of a panel are told apart by their place alone
            key={at}
            action={action}
            progress={progress}
            from={widthOf(action) * actions.length * (side === 'left' ? -1 : 1)}
            onPressed={() => setTimeout(() => row.current?.close(), CLOSING_DELAY)}
          />
        ))}
      </View>
    );
  };

  return (
    <ReanimatedSwipeable
      ref={row}
      friction={2}
      leftThreshold={15}
      rightThreshold={15}
      overshootLeft
      overshootRight
      overshootFriction={8}
      onSwipeableOpenStartDrag={() => setMoved(true)}
      onSwipeableClose={() => setMoved(false)}
      renderLeftActions={leftSwipeEnabled ? panel('left', leftActions) : undefined}
      renderRightActions={rightSwipeEnabled ? panel('right', rightActions) : undefined}
    >
      {children}
    </ReanimatedSwipeable>
  );
}

type CellProps = { action: SwipeAction; progress: SharedValue<number>; from: number; onPressed: () => void };

function Cell({ action, progress, from, onPressed }: CellProps) {
  const slide = useAnimatedStyle(() => ({
    opacity: interpolate(progress.value, [0, 0.3, 1], [0, 0.75, 1], Extrapolation.CLAMP),
    transform: [{ translateX: interpolate(progress.value, [0, 1], [from, 0], Extrapolation.CLAMP) }],
  }));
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
