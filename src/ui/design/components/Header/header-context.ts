/*
 * Hands the colours of a header down to its parts.
 */
import { createContext, useContext } from 'react';
import type { ThemeColorTokens } from '../../theme/colors';

/**
 * Null stands for "no header around", which the hook turns into an error.
 */
export const HeaderContext = createContext<{ colors: ThemeColorTokens } | null>(null);

export function useHeaderContext() {
  const header = useContext(HeaderContext);
  if (!header) throw new Error('Header subcomponents must be used within Header');
  return header;
}
