import type { ViewProps } from 'react-native';

/** Tells of every press inside a view, also on what takes it for itself; a finger that scrolls is none. */
export const onTap = (act: () => void): ViewProps => ({ onPointerUp: act });
