import { type ReactNode, useEffect } from 'react';
import { View, type ViewProps } from 'react-native';
import { useSharedValue } from '../motion/motion';

/** Lays the page where it is seen. Safe to do at any time: where nothing covers it, nothing changes. */
function stayInSight(view: VisualViewport) {
  const isZoomed = view.scale !== 1;
  const covered = document.documentElement.clientHeight - view.height;
  const { style } = document.body;
  style.height = isZoomed || covered < 1 ? '' : `${view.height}px`;
  style.transform = style.height && `translateY(${view.offsetTop}px)`;
}

/** Most browsers make room for their keyboard by themselves. An iPhone's lies over the page and pushes its upper part off the screen. */
export function KeyboardProvider({ children }: { children: ReactNode }) {
  useEffect(() => {
    const view = window.visualViewport;
    if (!view) return;
    const follow = () => stayInSight(view);
    for (const change of ['resize', 'scroll']) view.addEventListener(change, follow);
    return () => {
      for (const change of ['resize', 'scroll']) view.removeEventListener(change, follow);
    };
  }, []);
  return children;
}

export const KeyboardAvoidingView = ({ behavior: _unneeded, ...props }: ViewProps & { behavior?: string }) => <View {...props} />;

export const useKeyboardAnimation = () => ({ height: useSharedValue(0), progress: useSharedValue(0) });
