import { createContext, use, useMemo } from 'react';
import { ScrollView, type ScrollViewProps } from 'react-native';
import { Gesture, GestureDetector, type NativeGesture } from '@/platform/motion/gestures';
import { type SharedValue, useSharedValue } from '@/platform/motion/motion';

type SheetScroll = { gesture: NativeGesture; offset: SharedValue<number> };

export const SheetScrollContext = createContext<SheetScroll | null>(null);

export function useSheetScroll(): SheetScroll {
  const offset = useSharedValue(0);
  return useMemo(() => ({ gesture: Gesture.Native(), offset }), [offset]);
}

/** For sheets that are dragged by their content: pulled down from its top, it moves the sheet instead of scrolling. */
export function SheetScrollView(props: ScrollViewProps) {
  const sheet = use(SheetScrollContext);
  const view = (
    <ScrollView
      bounces={false}
      scrollEventThrottle={16}
      onScroll={(event) => sheet?.offset.set(event.nativeEvent.contentOffset.y)}
      {...props}
    />
  );
  return sheet ? <GestureDetector gesture={sheet.gesture}>{view}</GestureDetector> : view;
}
