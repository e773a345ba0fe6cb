import type { RefObject } from 'react';
import type { View } from 'react-native';

/** While something is dragged, its release presses nothing inside it. Phones see to that by themselves. */
export function usePressGuard(_box: RefObject<View | null>, _isDragged: boolean) {}
