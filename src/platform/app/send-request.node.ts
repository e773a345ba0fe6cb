/*
 * Sends a request with fetch and reads the whole answer as text, until the time is up or the
 * caller's signal ends it. Only a stream goes through `counted` and reports its progress.
 */
import { Readable } from 'node:stream';
import type { SendRequest } from './send-request.types';

async function* counted(body: AsyncIterable<Uint8Array>, onSent: (bytes: number) => void) {
  let sent = 0;
  for await (const piece of body) {
    // The code after the yield runs when the next piece is asked for, so a piece counts once it
    // was taken: 3 and then 5 bytes report 3 and 8.
    yield piece;
    sent += piece.length;
    onSent(sent);
  }
}

export const sendRequest: SendRequest = async ({ method, url, headers, body, timeout, signal, onSent = () => {} }) => {
  const ends = [AbortSignal.timeout(timeout), ...(signal ? [signal] : [])];
  const content = body instanceof Readable ? counted(body, onSent) : (body as string | undefined);
  // Node's fetch refuses a stream as the body without `duplex`.
  const options = { method, headers, body: content, duplex: 'half', signal: AbortSignal.any(ends) };
  const answer = await fetch(url, options as unknown as RequestInit);
  const { status, statusText } = answer;
  return { status, statusText, headers: Object.fromEntries(answer.headers), text: await answer.text() };
};
