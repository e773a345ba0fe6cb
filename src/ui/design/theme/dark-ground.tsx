/*
 * Gives its children dark colours through both theme contexts while keeping the outer choice and
 * setters, and the inner AppThemeContext has to sit within ThemeColors to pick up the dark values.
 */
import { type ReactNode, useEffect, useMemo } from 'react';
import { setStatusBarContent } from '@/platform/system/status-bar';
import { AppThemeContext } from './app-theme';
import useThemeColors from './colors';
import { ThemeColors, useTheme } from './theme-context';

/** Whatever scheme a person has chosen, photos and videos are looked at in the dark. */
export function DarkGround({ children }: { children: ReactNode }) {
  const theme = useTheme();
  const dark = useMemo(() => ({ ...theme, colors: useThemeColors('dark'), colorScheme: 'dark' }), [theme]);
  useEffect(() => {
    // Under any other scheme ThemeContext has already given the status bar light content, so there
    // is nothing to change or restore.
    if (theme.colorScheme !== 'light') return;
    setStatusBarContent('light-content');
    return () => setStatusBarContent('dark-content');
  }, [theme.colorScheme]);
  return (
    <ThemeColors value={dark}>
      <AppThemeContext>{children}</AppThemeContext>
    </ThemeColors>
  );
}
