/*
 * Fetches one page of GIFs, featured or searched, and turns the answer into the app's own
 * `GifItem`. `loadGifs` catches its failures, logs them and returns undefined, so a caller can
 * tell a failure from an empty list.
 */
import type { GifItem } from '@/chat/message-input-handle';
import { log } from '@/platform/basics/log';
import { parseUrl } from '@/platform/basics/parse-url';
import { loadable, settings } from '@/platform/basics/settings';

type Format = { url: string; dims?: unknown[]; duration?: unknown };
type Result = { id: string; content_description?: string; media_formats: { tinygif: Format; preview?: Format } };

/**
 * Also how the picker knows the end: a page with fewer items than this is taken as the last.
 */
export const PAGE = 20;

/**
 * Gives the fallback for anything that isn't a number, and for 0 as well. '498' becomes 498, while
 * undefined parses to NaN and becomes `missing`.
 */
const whole = (value: unknown, missing: number) => Number.parseInt(String(value), 10) || missing;

function toItem({ id, content_description, media_formats: { tinygif, preview } }: Result, title: string): GifItem {
  return {
    id,
    url: tinygif.url,
    previewUrl: preview?.url || tinygif.url,
    title: content_description || title,
    width: whole(tinygif.dims?.[0], 200),
    height: whole(tinygif.dims?.[1], 200),
    duration: Number.parseFloat(String(tinygif.duration)) || 3,
  };
}

/** A page of what is popular, or of what was searched for. Nothing for a failure, which is logged. */
export async function loadGifs(query: string, position: number): Promise<GifItem[] | undefined> {
  // A query of nothing but spaces counts as no search and gets the featured GIFs.
  const isSearch = query.trim() !== '';
  const parameters: [string, string | number][] = [
    ['key', settings.gifKey],
    ...(isSearch ? [['q', query] as [string, string]] : []),
    ['limit', PAGE],
    isSearch || position ? ['pos', position] : ['locale', 'IN'],
    ['contentfilter', 'high'],
    ['media_filter', 'tinygif,preview'],
  ];
  const text = parameters.map(([name, value]) => `${name}=${encodeURIComponent(value)}`).join('&');
  try {
    const response = await fetch(`${settings.gifUrl}${isSearch ? '/search' : '/featured'}?${text}`);
    // `fetch` doesn't reject for an error status, so it is checked here. The throw leads to the
    // catch below, and an answer that isn't JSON is read as an empty object so that the status
    // still gets logged.
    if (!response.ok) {
      // What is wrong with the request stands in the answer.
      const { error } = await response.json().catch(() => ({}));
      if (error) log.error('API error response body:', error);
      throw new Error(`API request failed with status: ${response.status}`);
    }
    const { results = [] } = (await response.json()) as { results?: Result[] };
    const items = results.map((result) => toItem(result, query || 'GIF'));
    // This only logs, for the first such GIF; the whole page is returned all the same.
    const elsewhere = items.find(({ url }) => !loadable(url));
    // Its readers would get it as a link.
    if (elsewhere) log.error('GIFs lie where EXPO_PUBLIC_GIF_FILES_URL doesn’t say:', parseUrl(elsewhere.url)?.origin);
    return items;
  } catch (failure) {
    const first = isSearch ? 'Error searching GIFs:' : 'Error loading trending GIFs:';
    log.error(position ? 'Error loading more GIFs:' : first, failure);
    return undefined;
  }
}
