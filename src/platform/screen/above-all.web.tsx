import type { ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { View, type ViewStyle } from 'react-native';

/** What lies above everything else. React Native's own would be a second dialog around the question, which screen readers name instead. */
export const AboveAll = ({ children }: { children: ReactNode }) => createPortal(<View style={LAYER}>{children}</View>, document.body);

const LAYER = { position: 'fixed', inset: 0, zIndex: 9999 } as unknown as ViewStyle;
