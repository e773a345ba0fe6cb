/*
 * Runs the real theme providers in a browser and drives them from three sides: the emulated system
 * scheme, the setters, and the stored choice. Each test mounts both contexts through `start` and
 * reads the kit's and the app's theme from one hook result. Storage and the emulated scheme
 * outlive a test, so they are reset after each one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { renderHook } from 'vitest-browser-react';
import { log } from '@/platform/basics/log';
import { keyValue } from '@/platform/storage/key-value';
import { AppThemeContext, useAppTheme } from './app-theme';
import { ThemeContext, useTheme } from './theme-context';

type Devtools = { send(method: string, params: object): Promise<unknown> };
async function setSystemScheme(value: 'light' | 'dark') {
  // If the scheme already matches, no change event will come and waiting for one would hang, so
  // `noticed` is simply true. Otherwise the listener is attached before the command is sent, so
  // the event can't be missed.
  const query = matchMedia(`(prefers-color-scheme: ${value})`);
  // Two changes within one frame would count as none.
  const noticed = query.matches || new Promise((done) => query.addEventListener('change', done, { once: true }));
  await (cdp() as unknown as Devtools).send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
  await noticed;
}

const start = () =>
  renderHook(() => ({ theme: useTheme(), app: useAppTheme() }), {
    wrapper: ({ children }) => (
      <ThemeContext>
        <AppThemeContext>{children}</AppThemeContext>
      </ThemeContext>
    ),
  });

afterEach(async () => {
  vi.restoreAllMocks();
  // A choice left in storage would be read by the next mounted provider and override the system's
  // scheme.
  await keyValue.remove('selectedTheme');
  await setSystemScheme('light');
});

test('the interface follows the system, a flip holds until the next change, and a choice stays', async () => {
  await setSystemScheme('light');
  const { result, act } = await start();
  const scheme = () => result.current.theme.colorScheme;
  expect(scheme()).toBe('light');

  await act(() => result.current.theme.toggleTheme());
  expect(scheme()).toBe('dark');
  // The same name has a different value in each context, which shows that the app's colours win
  // there while the kit's theme stays as it was.
  expect(result.current.theme.colors.fill_primary).toBe('rgba(8, 8, 8, 1)');
  expect(result.current.app.colors).toMatchObject({ fill_primary: '#000000FF', text_primary: 'rgba(255, 255, 255, 1)' });
  expect(document.documentElement.style.colorScheme).toBe('dark');

  // The system was light when the scheme was flipped to dark. Going to dark and back makes two
  // real changes, the flip is dropped, and the scheme ends up light.
  await setSystemScheme('dark');
  await setSystemScheme('light');
  await vi.waitFor(() => expect(scheme()).toBe('light'));

  await act(() => result.current.theme.setSelectedTheme('light'));
  await setSystemScheme('dark');
  // Nothing is expected to happen, so there is no condition to wait for; the pause gives a wrong
  // change time to show.
  await new Promise((done) => setTimeout(done, 50));
  expect(scheme()).toBe('light');
  await act(() => result.current.theme.setSelectedTheme('system'));
  expect(scheme()).toBe('dark');
});

test('the stored choice holds from the start; what is no choice changes nothing', async () => {
  await setSystemScheme('light');
  await keyValue.write('selectedTheme', 'dark');
  const chosen = await start();
  await vi.waitFor(() => expect(chosen.result.current.theme.colorScheme).toBe('dark'));

  // The capital letter makes this an unknown value, as the comparison is exact.
  await keyValue.write('selectedTheme', 'Dark');
  const mistaken = await start();
  const logged = vi.spyOn(log, 'error').mockImplementation(() => {});
  // Only the next read fails. `mistaken` is mounted before this line, so the rejection is meant
  // for `failed` alone.
  vi.spyOn(keyValue, 'read').mockRejectedValueOnce(new Error('no store'));
  const failed = await start();
  await vi.waitFor(() => expect(logged).toHaveBeenCalledWith('Error loading theme selection', expect.any(Error)));
  expect([mistaken, failed].map(({ result }) => result.current.theme.colorScheme)).toEqual(['light', 'light']);
});
