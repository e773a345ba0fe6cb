import { createContext, type ReactNode, useCallback, useContext, useLayoutEffect, useState, useSyncExternalStore } from 'react';

/** so long what nobody sees may stay as it was */
const UNSEEN_MS = 1000;

function createSight() {
  const returns = new Set<() => void>();
  let isSeen = true;
  return {
    isSeen: () => isSeen,
    setSeen(next: boolean) {
      isSeen = next;
      if (isSeen) for (const goOn of returns) goOn();
    },
    /** Over at once while people look on, else when they come back, or in a moment. */
    async untilSeen() {
      if (isSeen) return;
      await new Promise<void>((done) => {
        const goOn = () => {
          clearTimeout(timer);
          returns.delete(goOn);
          done();
        };
        const timer = setTimeout(goOn, UNSEEN_MS);
        returns.add(goOn);
      });
    },
  };
}

const SightContext = createContext(createSight());

/** Whether people see what stands inside. Its parts ask when they have news; covering it or coming back draws nothing anew. */
export const useSight = () => useContext(SightContext);

/** A screen that others may cover tells its parts whether people see it. */
export function Sight({ isSeen, children }: { isSeen: boolean; children: ReactNode }) {
  const [sight] = useState(createSight);
  useLayoutEffect(() => sight.setSeen(isSeen), [sight, isSeen]);
  return <SightContext value={sight}>{children}</SightContext>;
}

type Store<State> = { getState(): State; subscribe(changed: () => void): () => void };

/**
 * Reads a store like its own hook. But on a covered screen changes gather for a moment: drawing it for each of them would hold up the
 * screen in front. Whoever comes back sees the latest state at once.
 */
export function useStoreWhenSeen<State, Selected>(store: Store<State>, select: (state: State) => Selected): Selected {
  const sight = useSight();
  const subscribe = useCallback(
    (changed: () => void) => {
      let isWaiting = false;
      return store.subscribe(async () => {
        if (sight.isSeen()) return changed();
        if (isWaiting) return;
        isWaiting = true;
        await sight.untilSeen();
        isWaiting = false;
        changed();
      });
    },
    [store, sight],
  );
  return useSyncExternalStore(subscribe, () => select(store.getState()));
}
