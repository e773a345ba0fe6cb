/*
 * Turns a link into the data of its preview. fetchOpenGraphData answers from a small store of
 * recent promises or starts describePage, which looks for coordinates if it is a map link and
 * otherwise fetches the page and reads its head. Requests for maps and for ordinary pages all pass
 * through readInTurn and share its limit. A failed map lookup is logged and falls back to the
 * ordinary preview, whereas a refusal there reaches the caller.
 */
import { log } from '@/platform/basics/log';
import { decodeText } from '@/platform/transfer/decode-text';
import {
  type Coordinates,
  extractCoordsFromMapsUrl,
  findAddressInMapsPage,
  findCoordsInMapsPage,
  isAppleMapsUrl,
  isMapsUrl,
  isShortMapsUrl,
} from './maps-links';
import { type PageHead, readPageHead } from './page-head';
import { readSite } from './read-site';
import type { SiteAnswer } from './read-site.types';
import { SiteRefused } from './site-refused';

export type OpenGraphData = Partial<PageHead> & { url: string; locationData?: Coordinates };

const PAGE_AGENT = 'Mozilla/5.0 (compatible; LinkPreview/1.0)';
const MAPS_AGENT = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36';
const AT_ONCE = 3;

let running = 0;
const waiting: (() => void)[] = [];

/** Three sites at a time: a message full of links must not keep the device busy. */
export async function readInTurn(address: string, userAgent = PAGE_AGENT): Promise<SiteAnswer> {
  if (running >= AT_ONCE) await new Promise<void>((go) => waiting.push(go));
  else running++;
  try {
    return await readSite(address, userAgent);
  } finally {
    // The place passes straight to the first in line, so the count stays: with three running and
    // one waiting, the end of one starts the fourth and `running` is still 3. Lowering it first
    // would let a newcomer slip in between.
    const next = waiting.shift();
    if (next) next();
    else running--;
  }
}

const CHARSET = /charset\s{0,9}=\s{0,9}["']?([\w-]{1,40})/i;
/** Where a page may name its character set: by then it has used plain letters only. */
const headOf = (bytes: Uint8Array) =>
  /<meta\s[^<>]{0,999}charset[^<>]{0,99}>/i.exec(String.fromCharCode(...bytes.subarray(0, 4096)))?.[0] ?? '';

const pageText = ({ bytes, contentType }: SiteAnswer) => {
  // The response header wins over the page's own meta element.
  const named = CHARSET.exec(contentType) ?? CHARSET.exec(headOf(bytes));
  return decodeText(bytes, named?.[1] ?? 'utf-8').catch(() => decodeText(bytes, 'utf-8'));
};
const isSuccess = ({ status }: SiteAnswer) => status >= 200 && status < 300;

export async function resolveShortMapsUrl(address: string): Promise<string> {
  try {
    const answer = await readInTurn(address, MAPS_AGENT);
    // The same address back is taken to mean that no redirect led on; only then is the page
    // searched for its target.
    return answer.url === address ? (findAddressInMapsPage(await pageText(answer)) ?? address) : answer.url;
  } catch (failure) {
    log.warn('[MapsUrl] Failed to resolve short URL:', failure);
    return address;
  }
}

async function fetchMapsData(address: string): Promise<OpenGraphData | null> {
  const url = isShortMapsUrl(address) ? await resolveShortMapsUrl(address) : address;
  let place = extractCoordsFromMapsUrl(url);
  // Coordinates in the address itself spare the request.
  if (!place)
    try {
      const answer = await readInTurn(url, MAPS_AGENT);
      if (isSuccess(answer)) place = findCoordsInMapsPage(await pageText(answer));
    } catch (failure) {
      log.warn('[MapsData] Failed to fetch page HTML:', failure);
    }
  if (!place) return null;
  const siteName = isAppleMapsUrl(url) ? 'Apple Maps' : 'Google Maps';
  const description = `Location at ${place.latitude.toFixed(6)}, ${place.longitude.toFixed(6)}`;
  return { url, title: `${siteName} Location`, description, siteName, type: 'location', locationData: place };
}

const RECENT = 20;
const recent = new Map<string, Promise<OpenGraphData | null>>();

/**
 * What a link leads to. Nothing for a page that doesn't answer or says no; fails with a `SiteRefused` for one that nobody should open
 * unasked, among them pages whose head has no end.
 */
export function fetchOpenGraphData(address: string): Promise<OpenGraphData | null> {
  // Who sends a link has just seen its preview while writing.
  const known = recent.get(address);
  if (known) return known;
  const found = describePage(address);
  // Stored before it settles, so that a second call in the meantime shares the same requests.
  recent.set(address, found);
  // A Map keeps the order of insertion, so the 21st address pushes out the first. Being asked for
  // again doesn't renew an entry.
  const [oldest] = recent.keys();
  if (recent.size > RECENT && oldest !== undefined) recent.delete(oldest);
  // Null and failures are forgotten, so the next call tries again. The caller still gets the
  // rejection through `found`.
  found.then((preview) => preview ?? recent.delete(address)).catch(() => recent.delete(address));
  return found;
}

async function describePage(address: string): Promise<OpenGraphData | null> {
  const place = isMapsUrl(address) ? await fetchMapsData(address) : null;
  if (place) return place;
  let answer: SiteAnswer;
  try {
    answer = await readInTurn(address);
  } catch (failure) {
    if (failure instanceof SiteRefused) throw failure;
    return null;
  }
  if (!isSuccess(answer)) {
    log.warn(`[OpenGraph] Request failed for ${address}:`, `HTTP ${answer.status}: ${answer.statusText}`);
    return null;
  }
  const html = await pageText(answer);
  if (!answer.isWhole && !/<\/head|<body/i.test(html)) throw new SiteRefused('This page has no end.');
  // The preview keeps the address as it was sent, while relative links in the head are resolved
  // against where the redirects ended.
  return { url: address, ...readPageHead(html, answer.url) };
}
