import { useSyncExternalStore } from 'react';
import { appState } from './app-state';

let here = '';
appState.onChange((state) => {
  if (state === 'active') here = new Intl.DateTimeFormat().resolvedOptions().timeZone;
});

/** Draws anew for who comes back to the app in another time zone. */
export const useTimeZone = () => useSyncExternalStore(appState.onChange, () => here);

/** A format keeps the time zone in which it was made; these go along with whoever travels. */
export function localFormat(locale: string | undefined, options: Intl.DateTimeFormatOptions) {
  let made: { format: Intl.DateTimeFormat; zone: string } | undefined;
  return (at: number | Date) => {
    if (made?.zone !== here) made = { format: new Intl.DateTimeFormat(locale, options), zone: here };
    return made.format.format(at);
  };
}
