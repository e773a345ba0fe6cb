import { useLayoutEffect, useRef } from 'react';
import { isByPointer } from './focus-scope.web';

/** Whoever comes back to a screen by key goes on where they left it, and not at its top. `screen` is the one in front. */
export function useFocusReturn(screen: string | undefined) {
  // Weak references, so that screens nobody comes back to can be freed.
  const places = useRef(new Map<string, WeakRef<Element>>());
  useLayoutEffect(() => {
    if (!screen) return;
    const place = places.current.get(screen)?.deref();
    places.current.delete(screen);
    // The button that led here has gone with its screen, so the focus is nowhere.
    if (place instanceof HTMLElement && document.activeElement === document.body && !isByPointer()) place.focus({ preventScroll: true });
    return () => {
      if (document.activeElement) places.current.set(screen, new WeakRef(document.activeElement));
    };
  }, [screen]);
}
