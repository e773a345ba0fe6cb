/**
 * Recognises Google and Apple map links by how they begin and reads coordinates by pattern
 * matching alone, without any request. They come either from the address or from the HTML of the
 * page behind it; for a short link, that page can also be searched for the longer address. The
 * finders give undefined when nothing matches.
 */
export type Coordinates = { latitude: number; longitude: number };

const GOOGLE = /^https?:\/\/(?:www\.)?(?:google\.com\/maps|maps\.google\.com|maps\.app\.goo\.gl)/i;
const APPLE = /^https?:\/\/(?:www\.)?maps\.apple\.com/i;
const SHORT = /^https?:\/\/maps\.app\.goo\.gl\//i;

export const isGoogleMapsUrl = (url: string) => GOOGLE.test(url);
export const isAppleMapsUrl = (url: string) => APPLE.test(url);
export const isMapsUrl = (url: string) => isGoogleMapsUrl(url) || isAppleMapsUrl(url);
export const isShortMapsUrl = (url: string) => SHORT.test(url);

const NUMBER = String.raw`(-?\d{1,3}\.\d{1,20})`;
const PAIR = `${NUMBER},${NUMBER}`;
const AT = new RegExp(`@${PAIR}`);
const Q = new RegExp(`[?&]q=${PAIR}`);
const LL = new RegExp(`[?&]ll=${PAIR}`);
/** The ways in which a map's page tells where it is. */
const IN_PAGE = [
  new RegExp(`\\[null,null,${PAIR}\\]`),
  new RegExp(`"center"\\s{0,9}:\\s{0,9}\\[\\s{0,9}${NUMBER}\\s{0,9},\\s{0,9}${NUMBER}\\s{0,9}\\]`),
  AT,
  new RegExp(`geo:${PAIR}`),
];
const named = (name: string) => new RegExp(`"${name}"\\s{0,9}:\\s{0,9}${NUMBER}`);

/**
 * The order of the patterns decides, not the position in the text. Each pattern must capture the
 * latitude first and the longitude second.
 */
function firstMatch(text: string, patterns: RegExp[]): Coordinates | undefined {
  for (const pattern of patterns) {
    const found = pattern.exec(text);
    if (found) return { latitude: Number(found[1]), longitude: Number(found[2]) };
  }
}

export const extractCoordsFromGoogleMapsUrl = (url: string) => firstMatch(url, [AT, Q, LL]);
export const extractCoordsFromAppleMapsUrl = (url: string) => firstMatch(url, [LL, AT, Q]);
export function extractCoordsFromMapsUrl(url: string): Coordinates | undefined {
  if (isGoogleMapsUrl(url)) return extractCoordsFromGoogleMapsUrl(url);
  return isAppleMapsUrl(url) ? extractCoordsFromAppleMapsUrl(url) : undefined;
}

export function findCoordsInMapsPage(html: string): Coordinates | undefined {
  const found = firstMatch(html, IN_PAGE);
  if (found) return found;
  // Both are still strings when tested below, so a latitude of "0.0" counts as found.
  const [latitude, longitude] = [named('latitude').exec(html)?.[1], named('longitude').exec(html)?.[1]];
  return latitude && longitude ? { latitude: Number(latitude), longitude: Number(longitude) } : undefined;
}

/**
 * The last pattern takes any link to a map in the page, so the more telling ones must come before
 * it.
 */
const ADDRESS_IN_PAGE = [
  /<link\s[^<>]{0,999}?rel\s{0,9}=\s{0,9}["']canonical["'][^<>]{0,999}?href\s{0,9}=\s{0,9}["']([^"']{1,4000})/i,
  /<meta\s[^<>]{0,999}?property\s{0,9}=\s{0,9}["']og:url["'][^<>]{0,999}?content\s{0,9}=\s{0,9}["']([^"']{1,4000})/i,
  /<meta\s[^<>]{0,999}?http-equiv\s{0,9}=\s{0,9}["']refresh["'][^<>]{0,999}?url=([^"'\s>]{1,4000})/i,
  /window\.location(?:\.href)?\s{0,9}=\s{0,9}["'](https?:\/\/[^"']{0,99}google\.com\/maps[^"']{0,4000})/i,
  /(https:\/\/(?:www\.)?google\.com\/maps\/[^"'\s<>]{1,4000})/i,
];

/** Where the page of a short link sends its reader. */
export function findAddressInMapsPage(html: string): string | undefined {
  for (const pattern of ADDRESS_IN_PAGE) {
    const found = pattern.exec(html)?.[1];
    if (found) return found;
  }
}
