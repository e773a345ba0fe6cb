/*
 * Reads the surrounding theme, merges the app tokens for its scheme into the colours and publishes
 * the result for useAppTheme, rebuilding it only when the theme value changes.
 */
import { createContext, type ReactNode, useContext, useMemo } from 'react';
import { type AppColorTokens, useAppThemeColors } from './app-colors';
import type { ThemeColorTokens } from './colors';
import { type ThemeContextValue, useTheme } from './theme-context';

export type AppThemeValue = Omit<ThemeContextValue, 'colors'> & { colors: ThemeColorTokens & AppColorTokens };

const AppThemeColors = createContext<AppThemeValue>({
  colors: {} as AppThemeValue['colors'],
  colorScheme: 'light',
  selectedTheme: 'system',
  toggleTheme: () => {},
  setSelectedTheme: () => {},
});

export const useAppTheme = () => useContext(AppThemeColors);

/** Stands inside the kit's theme and serves its scheme and setters, with the app's colours laid over the kit's. */
export function AppThemeContext({ children }: { children?: ReactNode }) {
  const theme = useTheme();
  // Later spreads win, so a name in both sets takes the app's value: in the dark scheme
  // `fill_primary` is "#000000FF", not the kit's "rgba(8, 8, 8, 1)".
  const value = useMemo(() => ({ ...theme, colors: { ...theme.colors, ...useAppThemeColors(theme.colorScheme) } }), [theme]);
  return <AppThemeColors value={value}>{children}</AppThemeColors>;
}
