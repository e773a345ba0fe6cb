/*
 * Fetches a link and follows its redirects by hand, so that each address passes leadsOutside
 * before it is asked. One timer and one abort signal span the whole chain, including the reading
 * of the body, of which readBeginning keeps a limited part.
 */
import { leadsOutside } from '@/platform/basics/outside-address';
import { streamingFetch } from '@/platform/transfer/streaming-fetch';
import type { ReadSite } from './read-site.types';
import { SiteRefused } from './site-refused';

const TIME_MS = 5000;
const MOST_BYTES = 512 * 1024;
const MOST_REDIRECTS = 5;

/** The phone asks the site itself. */
export const readSite: ReadSite = async (address, userAgent) => {
  const end = new AbortController();
  const timer = setTimeout(() => end.abort(), TIME_MS);
  try {
    let url = address;
    // Five redirects make up to six requests; a redirect in the sixth answer ends in the refusal
    // below.
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
      if (!leadsOutside(url)) throw new SiteRefused();
      // As it was judged: the phone's own code would read another host in what has a backslash before an "@".
      const answer = await streamingFetch(new URL(url).href, {
        headers: { 'User-Agent': userAgent },
        redirect: 'manual',
        credentials: 'omit',
        signal: end.signal,
      });
      const { status, statusText, headers } = answer;
      const next = status >= 300 && status < 400 && headers.get('location');
      if (!next) {
        const contentType = headers.get('content-type') ?? '';
        return { url, status, statusText, contentType, ...(await readBeginning(answer.body as ReadableStream<Uint8Array> | null)) };
      }
      await answer.body?.cancel();
      url = new URL(next, url).href;
    }
    throw new SiteRefused('This address leads on and on.');
  } finally {
    clearTimeout(timer);
    // readBeginning leaves a page that is too long without cancelling its reader, so this abort is
    // what calls off the rest.
    end.abort();
  }
};

async function readBeginning(body: ReadableStream<Uint8Array> | null) {
  const bytes = new Uint8Array(MOST_BYTES);
  const reader = body?.getReader();
  let size = 0;
  for (let next = await reader?.read(); next?.value; next = await reader?.read()) {
    // With 500,000 bytes read, a chunk of 30,000 finds room for 24,288; the rest is dropped and
    // `isWhole` is false. A page that fills the limit exactly still counts as whole.
    const room = MOST_BYTES - size;
    bytes.set(next.value.subarray(0, room), size);
    size += Math.min(next.value.length, room);
    if (next.value.length > room) return { bytes, isWhole: false };
  }
  return { bytes: bytes.subarray(0, size), isWhole: true };
}
