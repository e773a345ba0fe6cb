import { createHash } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { answerJson, decoded } from '../rest/http';

/** How people come in who follow a link to somebody. What isn't set isn't offered. */
export type Entrances = {
  /** the address of the client for browsers */
  webClient?: string;
  /** the SHA-256 fingerprints of the certificates that the Android app is signed with */
  androidCertificates?: string[];
  /** the team that the iOS app is signed by */
  appleTeam?: string;
};

const APP = 'app.mivra';
const LONGEST_ALIAS = 60;
const PHONES = /android|iphone|ipad/i;

const STYLE = `:root{color-scheme:light dark}
body{margin:0;min-height:100vh;display:flex;align-items:center;justify-content:center;font:17px/1.4 system-ui,sans-serif;background:light-dark(#f2f2f7,#000);color:light-dark(#111,#f5f5f5)}
main{box-sizing:border-box;width:min(360px,calc(100% - 32px));padding:32px 24px;border-radius:24px;text-align:center;background:light-dark(#fff,#1c1c1e)}
h1{margin:16px 0 8px;font-size:24px;line-height:1.25;overflow-wrap:anywhere}p{margin:0 0 24px;color:light-dark(#5f6368,#a5a5aa)}
a{display:block;margin-top:12px;padding:14px;border-radius:14px;font-weight:600;text-decoration:none;background:light-dark(#e5effb,#0d2744);color:light-dark(#0058b8,#7db8ff)}
a:first-of-type{background:#0065d1;color:#fff}a:focus-visible{outline:3px solid #5aa9ff;outline-offset:2px}`;

const HEADERS = {
  'content-type': 'text/html; charset=utf-8',
  'content-security-policy': `default-src 'none'; style-src 'sha256-${createHash('sha256').update(STYLE).digest('base64')}'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'`,
  'x-content-type-options': 'nosniff',
  'referrer-policy': 'no-referrer',
};

const LOGO = `<svg width="56" height="56" viewBox="0 0 96 96" role="img" aria-label="Mivra"><path fill="#0065d1" d="M34 6H62C79 6 90 18 90 34V50C90 66 79 78 62 78H46L27 91C24.6 92.6 21.6 90.8 21.8 88L22.6 75.4C12.4 71.4 6 62 6 50V34C6 18 17 6 34 6Z"/><path d="M30 57V29L48 47L66 29V57" fill="none" stroke="#fff" stroke-width="9" stroke-linecap="round" stroke-linejoin="round"/></svg>`;

const SIGNS: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
const escaped = (text: string) => text.replace(/[&<>"']/g, (sign) => SIGNS[sign] ?? '');

/** Leads whoever scans somebody's code, or opens their link, into the app or to the client in the browser. It says nothing of who there is. */
function pageFor(alias: string, { webClient }: Entrances, isPhone: boolean): string {
  const path = `add/${encodeURIComponent(alias)}`;
  const inApp = `<a href="${escaped(`mivra://${path}`)}">Open in the app</a>`;
  const inBrowser = webClient && `<a href="${escaped(`${webClient.replace(/\/+$/, '')}/${path}`)}">Open in the browser</a>`;
  const ways = isPhone ? [inApp, inBrowser] : [inBrowser, inApp];
  const signs = [...alias];
  const name = signs.length > LONGEST_ALIAS ? `${signs.slice(0, LONGEST_ALIAS).join('')}…` : alias;
  return `<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Mivra</title><style>${STYLE}</style>
<main>${LOGO}<h1>Chat with @${escaped(name)}</h1><p>Only the two of you can read what you write.</p>${ways.filter(Boolean).join('')}</main></html>`;
}

/** What phones ask for before they let an app open a server's links. */
function association(pathname: string, { androidCertificates = [], appleTeam }: Entrances): unknown {
  if (pathname === '/.well-known/assetlinks.json' && androidCertificates.length)
    return [
      {
        relation: ['delegate_permission/common.handle_all_urls'],
        target: { namespace: 'android_app', package_name: APP, sha256_cert_fingerprints: androidCertificates },
      },
    ];
  if (pathname === '/.well-known/apple-app-site-association' && appleTeam)
    return { applinks: { details: [{ appIDs: [`${appleTeam}.${APP}`], components: [{ '/': '/add/*' }] }] } };
  return undefined;
}

/** True when the address was one that a link to somebody needs. */
export function answerAddLinks({ pathname }: URL, request: IncomingMessage, response: ServerResponse, entrances: Entrances): boolean {
  const [, segment] = /^\/add\/([^/]+)\/?$/.exec(pathname) ?? [];
  const alias = segment && decoded(segment).trim().replace(/^@/, '');
  const file = association(pathname, entrances);
  if (alias) response.writeHead(200, HEADERS).end(pageFor(alias, entrances, PHONES.test(request.headers['user-agent'] ?? '')));
  else if (file) answerJson(response, 200, file);
  return Boolean(alias || file);
}
