import { withoutAt } from '@/api/requests/user-search';
import { settings } from '@/platform/basics/settings';

export const hostFromUrl = (address: string): string | null => /^https?:\/\/([^/?#:]+)/i.exec(address.trim())?.[1]?.toLowerCase() ?? null;

/** The server's host: add links in their web form lead there. */
export const QR_CONNECT_HOST = hostFromUrl(settings.serverUrl);

/**
 * A link that carries a person's alias. Who opens it starts a conversation with them: in the app, or by way of the page that the server has
 * there, so it names the server as the app itself finds it.
 */
export function buildAddLink(alias: string, server = settings.serverUrl): string | null {
  const [origin] = /^https?:\/\/[^/?#]+/i.exec(server.trim()) ?? [];
  return origin ? `${origin}/add/${encodeURIComponent(alias)}` : null;
}

const ADD_LINK = /^(?:https?:\/\/([^/?#]+)\/|mivra:\/\/\/?)add\/([^/?#]+)\/?(?:[?#].*)?$/is;

/** The alias of an add link in either form. A web link counts only on our own host. */
export function parseAddLink(text: string | null | undefined, host = QR_CONNECT_HOST): string | null {
  const [, authority, segment] = ADD_LINK.exec((text ?? '').trim()) ?? [];
  if (!segment) return null;
  if (authority && (!host || authority.replace(/:\d+$/, '').toLowerCase() !== host.toLowerCase())) return null;
  try {
    return withoutAt(decodeURIComponent(segment).trim()) || null;
  } catch {
    return null;
  }
}
