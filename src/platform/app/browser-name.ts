type Signs = [sign: string, name: string][];

// The order matters: each user agent also contains the signs of those below.
const BROWSERS: Signs = [
  ['Edg', 'Edge'],
  ['OPR/', 'Opera'],
  ['Firefox/', 'Firefox'],
  ['Chrome/', 'Chrome'],
  ['Safari/', 'Safari'],
];
const SYSTEMS: Signs = [
  ['Windows', 'Windows'],
  ['iPhone', 'iPhone'],
  ['iPad', 'iPad'],
  ['Android', 'Android'],
  ['CrOS', 'ChromeOS'],
  ['Macintosh', 'Mac'],
  ['Linux', 'Linux'],
];

const nameIn = (userAgent: string, signs: Signs) => signs.find(([sign]) => userAgent.includes(sign))?.[1];

/** What people call a browser, as in "Chrome on Windows": they may have the same one on several devices. */
export const browserName = (userAgent: string) =>
  [nameIn(userAgent, BROWSERS) ?? 'Browser', nameIn(userAgent, SYSTEMS)].filter(Boolean).join(' on ');
