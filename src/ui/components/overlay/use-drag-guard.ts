import { useCallback, useRef, useState } from 'react';
import type { View } from 'react-native';
import { usePressGuard } from '@/platform/motion/press-guard';

/** Lets no drag press a button on which it happens to begin. Gives the handle for the view and what its gesture reports. */
export function useDragGuard() {
  const box = useRef<View>(null);
  const [isDragged, setDragged] = useState(false);
  usePressGuard(box, isDragged);
  const began = useCallback(() => setDragged(true), []);
  // The press that a drag ends with comes after it.
  const ended = useCallback(() => void setTimeout(() => setDragged(false), 50), []);
  return { box, began, ended };
}
