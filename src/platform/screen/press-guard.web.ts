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

/**
 * The panels on both sides of a swiped row lie over one another, the open and the closed one. Each lets presses through beside its
 * cells, or the lower one could be seen but not pressed.
 */
export function useOpenPanels(content: RefObject<View | null>) {
  useEffect(() => {
    let row = content.current as unknown as HTMLElement | null;
    while (row && row.children.length < 3) row = row.parentElement;
    for (const panel of [...(row?.children ?? [])].slice(0, -1)) (panel as HTMLElement).style.pointerEvents = 'none';
  }, [content]);
}
