import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { appState } from '@/platform/app/app-state';
import type { AppStateName } from '@/platform/app/app-state.types';

const AppStateContext = createContext<AppStateName>('active');

/** Tells whether a person has the app in front of them. */
export function AppStateProvider({ children }: { children: ReactNode }) {
  const [state, setState] = useState(appState.current);
  useEffect(() => appState.onChange(setState), []);
  return <AppStateContext value={state}>{children}</AppStateContext>;
}

/** @public */
export const useAppState = () => useContext(AppStateContext);
