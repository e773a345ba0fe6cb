import { request as overHttp } from 'node:http';
import { request as overHttps } from 'node:https';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { SendRequest } from './send-request.types';

async function* counted(body: AsyncIterable<Uint8Array>, onSent: (bytes: number) => void) {
  let sent = 0;
  for await (const piece of body) {
    yield piece;
    sent += piece.length;
    onSent(sent);
  }
}

/** Node's `fetch` would hold a large body in memory. */
export const sendRequest: SendRequest = ({ method, url, headers, body, timeout, signal, onSent = () => {} }) =>
  new Promise((answer, fail) => {
    const ends = [AbortSignal.timeout(timeout), ...(signal ? [signal] : [])];
    const open = url.startsWith('https:') ? overHttps : overHttp;
    const request = open(url, { method, headers, signal: AbortSignal.any(ends) }, async (response) => {
      try {
        const pieces: Buffer[] = [];
        for await (const piece of response) pieces.push(piece);
        const { statusCode: status = 0, statusMessage: statusText = '' } = response;
        const told = Object.entries(response.headers).map(([name, value]) => [name, String(value)]);
        answer({ status, statusText, headers: Object.fromEntries(told), text: Buffer.concat(pieces).toString() });
      } catch (failure) {
        fail(failure);
      }
    });
    request.on('error', fail);
    if (body instanceof Readable) pipeline(counted(body, onSent), request).catch(fail);
    else request.end(body as string | undefined);
  });
