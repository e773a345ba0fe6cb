/*
 * Narrows React Native's app states to three names, for the current value and for changes alike.
 */
import { AppState as Native } from 'react-native';
import type { AppState, AppStateName } from './app-state.types';

/**
 * React Native also knows `unknown` and `extension`; both count as active here.
 */
const named = (state: string): AppStateName => (state === 'background' || state === 'inactive' ? state : 'active');

export const appState: AppState = {
  current: () => named(Native.currentState),
  onChange(listener) {
    const subscription = Native.addEventListener('change', (state) => listener(named(state)));
    return () => subscription.remove();
  },
};
