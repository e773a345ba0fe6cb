import type { RefObject } from 'react';
import type { TextInput, View } from 'react-native';

/** What a keyboard reaches while something lies above the screen. The phone's screen readers go by `aria-modal` alone. */
export function useFocusScope(_box: RefObject<View | null>, _isOpen: boolean, _keys?: 'menu') {}

/** Leads whoever uses a keyboard to the field in which they are to type. Elsewhere one would come up and cover what is explained. */
export function useEntry(_field: RefObject<TextInput | null>, _isFirst: boolean) {}
