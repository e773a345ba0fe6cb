import { type RefObject, useEffect } from 'react';
import type { View } from 'react-native';

const swallow = (event: Event) => {
  event.stopPropagation();
  event.preventDefault();
};

/** While something is dragged, its release presses nothing inside it: a browser ends every drag with a click. */
export function usePressGuard(ref: RefObject<View | null>, isDragged: boolean) {
  useEffect(() => {
    const box = ref.current as unknown as HTMLElement | null;
    if (!isDragged || !box) return;
    box.addEventListener('click', swallow, true);
    return () => box.removeEventListener('click', swallow, true);
  }, [ref, isDragged]);
}
