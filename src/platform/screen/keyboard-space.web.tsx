import type { ReactNode } from 'react';
import { View, type ViewProps } from 'react-native';
import { useSharedValue } from '../motion/motion';

// A browser makes room for its keyboard by itself.
export const KeyboardProvider = ({ children }: { children: ReactNode }) => children;

export const KeyboardAvoidingView = ({ behavior: _unneeded, ...props }: ViewProps & { behavior?: string }) => <View {...props} />;

export const useKeyboardAnimation = () => ({ height: useSharedValue(0), progress: useSharedValue(0) });
