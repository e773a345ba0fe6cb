import type { SendRequest } from './send-request.types';

const readHeaders = (text: string) =>
  Object.fromEntries(
    text
      .trim()
      .split(/\r?\n/)
      .map((line) => [line.slice(0, line.indexOf(':')).toLowerCase(), line.slice(line.indexOf(':') + 1).trim()]),
  );

/** Unlike `fetch` this tells how much of a large body has left. */
export const sendRequest: SendRequest = ({ method, url, headers, body, timeout, signal, onSent }) =>
  new Promise((answer, fail) => {
    const request = new XMLHttpRequest();
    request.open(method, url);
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    request.timeout = timeout;
    request.onload = () => {
      const { status, statusText, responseText } = request;
      answer({ status, statusText, headers: readHeaders(request.getAllResponseHeaders() ?? ''), text: responseText });
    };
    request.onerror = () => fail(new Error('Network Error'));
    request.ontimeout = () => fail(new Error(`No answer within ${timeout} ms`));
    request.onabort = () => fail(new Error('The request was called off'));
    if (onSent) request.upload.onprogress = ({ loaded }) => onSent(loaded);
    if (signal?.aborted) return fail(new Error('The request was called off'));
    signal?.addEventListener('abort', () => request.abort());
    request.send(body as XMLHttpRequestBodyInit | undefined);
  });
