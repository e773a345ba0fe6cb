import { log } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';
import { useTheme } from '@/ui/design';

const KEY = 'selectedTheme';
export const THEME_LABELS = { system: 'System', light: 'Light', dark: 'Dark' } as const;
export type ThemeChoice = keyof typeof THEME_LABELS;

/** The appearance that a person chose: applied at once, and again after a restart. */
export function useThemeChoice() {
  const { selectedTheme, setSelectedTheme } = useTheme();
  const chooseTheme = (next: ThemeChoice) => {
    setSelectedTheme(next);
    keyValue.write(KEY, next).catch((failure) => log.warn('[Settings] Failed to persist the appearance:', failure));
  };
  return { choice: selectedTheme, chooseTheme };
}
