/*
 * Keeps the app's state in a variable of the module, which `becomes` changes before it tells the
 * listeners.
 */
import type { AppState, AppStateName } from './app-state.types';

let state: AppStateName = 'active';
const listeners = new Set<(state: AppStateName) => void>();

/** Tests send the app to the background with `becomes`. */
export const appState: AppState & { becomes(next: AppStateName): void } = {
  current: () => state,
  onChange(listener) {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
  becomes(next) {
    // Set first, so that a listener calling `current()` already gets the new state.
    state = next;
    for (const listener of listeners) listener(next);
  },
};
