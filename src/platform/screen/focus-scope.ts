import type { RefObject } from 'react';
import type { View } from 'react-native';

/** What a keyboard reaches while something lies above the screen. The phone's screen readers go by `aria-modal` alone. */
export function useFocusScope(_box: RefObject<View | null>, _isOpen: boolean, _keys?: 'menu') {}
