import { createContext, useCallback, useContext, useSyncExternalStore } from 'react';

/** Whether people see what stands inside. A screen that others may cover tells it to its parts. */
export const SeenContext = createContext(true);
export const useIsSeen = () => useContext(SeenContext);

/** so long what nobody sees may stay as it was */
export const UNSEEN_MS = 1000;

type Store<State> = { getState(): State; subscribe(changed: () => void): () => void };

/**
 * Reads a store like its own hook. But on a covered screen changes gather for a moment: drawing it for each of them would hold up the
 * screen in front. Whoever comes back sees the latest state at once.
 */
export function useStoreWhenSeen<State, Selected>(store: Store<State>, select: (state: State) => Selected): Selected {
  const isSeen = useIsSeen();
  const subscribe = useCallback(
    (changed: () => void) => {
      if (isSeen) return store.subscribe(changed);
      let timer: ReturnType<typeof setTimeout> | undefined;
      const stop = store.subscribe(() => {
        timer ??= setTimeout(() => {
          timer = undefined;
          changed();
        }, UNSEEN_MS);
      });
      return () => {
        clearTimeout(timer);
        stop();
      };
    },
    [store, isSeen],
  );
  return useSyncExternalStore(subscribe, () => select(store.getState()));
}
