import { useCallback, useRef, useState } from 'react';
import type { View } from 'react-native';
import { usePressGuard } from '@/platform/motion/press-guard';

/** Keeps a drag from pressing the button that it begins on. Returns the ref for the view and the callbacks for its gesture. */
export function useDragGuard() {
  const box = useRef<View>(null);
  const [isDragged, setDragged] = useState(false);
  usePressGuard(box, isDragged);
  const began = useCallback(() => setDragged(true), []);
  // Browsers fire the click after the drag has ended.
  const ended = useCallback(() => void setTimeout(() => setDragged(false), 50), []);
  return { box, began, ended };
}
