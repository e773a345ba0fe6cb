import type { ServerResponse } from 'node:http';
import { answerJson } from '../rest/http';
import { findGifs, gifNamed } from './gifs';
import { drawMap, mapPage, nameOfPlace } from './maps';

const show = (response: ServerResponse, type: string, body: string | Buffer) =>
  void response.writeHead(200, { 'content-type': type, 'x-content-type-options': 'nosniff', 'cache-control': 'max-age=3600' }).end(body);

/**
 * The outside services that the client calls, each in its own protocol and with a few entries. True when the address was one of theirs.
 */
export function answerForOthers({ pathname, searchParams }: URL, host: string, response: ServerResponse): boolean {
  const gif = pathname.startsWith('/gifs/') ? gifNamed(pathname.slice('/gifs/'.length)) : undefined;
  if (gif) show(response, 'image/gif', gif);
  else if (pathname === '/gifs/featured' || pathname === '/gifs/search')
    answerJson(response, 200, findGifs(searchParams, `http://${host}/gifs`));
  else if (pathname === '/places/reverse') answerJson(response, 200, nameOfPlace(searchParams));
  else if (pathname === '/maps/picture') show(response, 'image/svg+xml', drawMap(searchParams));
  else if (pathname === '/maps') show(response, 'text/html; charset=utf-8', mapPage(searchParams));
  else return false;
  return true;
}
