import { useEffect, useState } from 'react';
import { keyValue } from '@/platform/key-value';
import { log } from '@/platform/log';
import { useTheme } from '@/ui/design';

const KEY = 'selectedTheme';
export const THEME_LABELS = { system: 'System', light: 'Light', dark: 'Dark' } as const;
export type ThemeChoice = keyof typeof THEME_LABELS;

const isChoice = (text: string | null): text is ThemeChoice => text !== null && text in THEME_LABELS;

/** The appearance that a person chose: applied at once, and again after a restart. */
export function useThemeChoice() {
  const { setSelectedTheme } = useTheme();
  const [choice, setChoice] = useState<ThemeChoice>('system');

  useEffect(() => {
    keyValue
      .read(KEY)
      .then((stored) => isChoice(stored) && setChoice(stored))
      .catch((failure) => log.warn('[Settings] Failed to load the appearance:', failure));
  }, []);

  const chooseTheme = (next: ThemeChoice) => {
    setChoice(next);
    setSelectedTheme(next);
    keyValue.write(KEY, next).catch((failure) => log.warn('[Settings] Failed to persist the appearance:', failure));
  };
  return { choice, chooseTheme };
}
