/*
 * Decides which scheme is in force and serves its colours through a context. Three inputs meet
 * here: the system's scheme, the person's choice, and a temporary flip. The choice starts from the
 * appearance known at launch and may be replaced once the stored value has been read; system or
 * choice then determines the scheme, which in turn drives the colours and the status bar.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react';
import { useColorScheme } from 'react-native';
import { log } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';
import { chosenAppearance, setStatusBarContent } from '@/platform/system/status-bar';
import useThemeColors, { type ThemeColorTokens } from './colors';

export type ThemeChoice = 'system' | 'light' | 'dark';

export type ThemeContextValue = {
  colors: ThemeColorTokens;
  colorScheme: string;
  selectedTheme: ThemeChoice;
  /** Flips the scheme until the system's scheme or the choice changes. */
  toggleTheme: () => void;
  /** Sets the choice for this run; whoever wants it to last also writes "selectedTheme". */
  setSelectedTheme: (choice: ThemeChoice) => void;
};

/**
 * A component outside a provider gets an empty colour object and setters that do nothing, not an
 * error.
 */
export const ThemeColors = createContext<ThemeContextValue>({
  colors: {} as ThemeColorTokens,
  colorScheme: 'light',
  selectedTheme: 'system',
  toggleTheme: () => {},
  setSelectedTheme: () => {},
});

export const useTheme = () => useContext(ThemeColors);

const isChoice = (text: string | null | undefined): text is ThemeChoice => text === 'system' || text === 'light' || text === 'dark';

export function ThemeContext({ children }: { children?: ReactNode }) {
  const system = useColorScheme() === 'dark' ? 'dark' : 'light';
  const [choice, setChoice] = useState<ThemeChoice>(isChoice(chosenAppearance) ? chosenAppearance : 'system');
  const [scheme, setScheme] = useState<string>(choice === 'system' ? system : choice);

  // A flipped scheme holds only until one of the two changes.
  const [applied, setApplied] = useState({ system, choice });
  // Setting state during render makes React render again at once, before the children, so no frame
  // shows the old scheme. `applied` has to be updated here as well, or the condition would stay
  // true and the render would loop.
  if (applied.system !== system || applied.choice !== choice) {
    setApplied({ system, choice });
    setScheme(choice === 'system' ? system : choice);
  }

  // Runs once after mounting. An absent or unknown value leaves the choice alone, and a failed
  // read is only logged.
  useEffect(() => {
    keyValue
      .read('selectedTheme')
      .then((stored) => isChoice(stored) && setChoice(stored))
      .catch((failure) => log.error('Error loading theme selection', failure));
  }, []);

  useEffect(() => setStatusBarContent(scheme === 'light' ? 'dark-content' : 'light-content'), [scheme]);

  const value = useMemo(
    () => ({
      colors: useThemeColors(scheme),
      colorScheme: scheme,
      selectedTheme: choice,
      // Only the scheme flips; `selectedTheme` keeps its value, so after a flip the two may
      // disagree, such as choice "light" with scheme "dark".
      toggleTheme: () => setScheme((current) => (current === 'light' ? 'dark' : 'light')),
      setSelectedTheme: setChoice,
    }),
    [scheme, choice],
  );
  return <ThemeColors value={value}>{children}</ThemeColors>;
}
