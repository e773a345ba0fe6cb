/*
 * Keeps the list of open overlays and hands out the operations that change it. Both direct calls
 * and the events of services end in `showOverlay`, which appends a record; the renderer draws the
 * list and calls `hideOverlay` when one is done. Alerts have their own host and are not in this
 * list.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef, useState } from 'react';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { AlertHost } from './AlertHost';
import { OverlayRenderer } from './OverlayRenderer';
import type { OverlayOptions, OverlayRecord } from './overlay-options';

type Overlays = {
  /** Shows from the next redraw on. Gives back the overlay's id. */
  showOverlay: (options: OverlayOptions) => string;
  hideOverlay: (id: string) => void;
  hideAll: () => void;
};

const SAME_MS = 4000;

const OverlayContext = createContext<Overlays | null>(null);

/** Toasts, modals and action sheets above every screen. */
export function OverlayProvider({ children }: { children?: ReactNode }) {
  const [overlays, setOverlays] = useState<OverlayRecord[]>([]);
  // Numbers the records, so two with the same id still get different keys.
  const count = useRef(0);

  // Made once, so users of the context don't redraw whenever an overlay comes or goes.
  const operations = useMemo<Overlays>(
    () => ({
      showOverlay(options) {
        const id = options.id || `toast_${clock.now()}_${Math.random()}`;
        count.current += 1;
        const record = { ...options, id, key: count.current };
        setOverlays((shown) => [...shown, record]);
        return id;
      },
      // Removes all overlays with this id. If there is none, the same array is returned and React
      // has nothing to redraw.
      hideOverlay: (id) => setOverlays((shown) => (shown.some((one) => one.id === id) ? shown.filter((one) => one.id !== id) : shown)),
      hideAll: () => setOverlays([]),
    }),
    [],
  );

  // Services have no access to the screen, so they send their toasts as events. The same text twice within a moment is shown once.
  useEffect(() => {
    const last = { text: '', at: 0 };
    return events.on('toast', (text) => {
      // A repeat after 3000 ms is dropped, one after 4000 ms is shown. Dropped repeats don't
      // extend the time, and a different text in between resets it.
      if (text === last.text && clock.now() - last.at < SAME_MS) return;
      Object.assign(last, { text, at: clock.now() });
      operations.showOverlay({ type: 'toast', message: text, variant: 'error' });
    });
  }, [operations]);

  useEffect(
    () =>
      events.on('notice', ({ title, message, answers }) => {
        // The last answer is drawn as the primary one. An answer without `act` does nothing
        // itself.
        const actions = answers.map(({ label, act }, at) => ({
          label,
          onPress: () => act?.(),
          style: at === answers.length - 1 ? ('primary' as const) : undefined,
        }));
        // Duration 0, since a notice waits for an answer.
        operations.showOverlay({ type: 'toast', variant: 'info', duration: 0, title, message, actions });
      }),
    [operations],
  );

  return (
    <OverlayContext value={operations}>
      {children}
      <OverlayRenderer overlays={overlays} onHide={operations.hideOverlay} />
      <AlertHost />
    </OverlayContext>
  );
}

export function useOverlay(): Overlays {
  const operations = useContext(OverlayContext);
  if (!operations) throw new Error('useOverlay must be used within a OverlayProvider');
  return operations;
}
