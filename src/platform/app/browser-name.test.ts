/*
 * Gives browserName user agents whose signs overlap: Edge's also holds Chrome/ and Safari/, and
 * Android's also holds Linux, so looking for these in the wrong order shows up as a wrong name.
 */
import { expect, it } from 'vitest';
import { browserName } from './browser-name';

const APPLE = 'AppleWebKit/537.36 (KHTML, like Gecko)';
// The last row holds no known sign: the browser becomes 'Browser', and the system is left out
// together with its ' on '.
it.each([
  ['Chrome on Windows', `Mozilla/5.0 (Windows NT 10.0; Win64; x64) ${APPLE} Chrome/131.0.0.0 Safari/537.36`],
  ['Edge on Windows', `Mozilla/5.0 (Windows NT 10.0; Win64; x64) ${APPLE} Chrome/131.0.0.0 Safari/537.36 Edg/131.0.0.0`],
  ['Chrome on Android', `Mozilla/5.0 (Linux; Android 10; K) ${APPLE} Chrome/131.0.0.0 Mobile Safari/537.36`],
  [
    'Safari on Mac',
    'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.1 Safari/605.1.15',
  ],
  ['Firefox on Linux', 'Mozilla/5.0 (X11; Linux x86_64; rv:133.0) Gecko/20100101 Firefox/133.0'],
  ['Browser', 'something new'],
])('%s', (name, userAgent) => expect(browserName(userAgent)).toBe(name));
