import { parseAddLink } from '@/api/user-search';
import { isId } from '@/platform/ids';
import { openConversation } from './open-conversation';
import { useQrConnectStore } from './qr-connect-store';

/** The conversation that a link leads to. Anybody can write a link, so what is no id counts for nothing. */
export function conversationIn(url: string): string | undefined {
  const [, segment] = /^mivra:\/\/\/?conversations\/([^/?#]+)/i.exec(url) ?? [];
  try {
    const id = decodeURIComponent(segment ?? '');
    return isId(id) ? id : undefined;
  } catch {
    return undefined;
  }
}

/** Leads to the person or the conversation that a link names, after signing in if need be. False for a link that names neither. */
export function followLink(url: string): boolean {
  const alias = parseAddLink(url);
  const conversationId = conversationIn(url);
  if (alias) useQrConnectStore.getState().setPendingAlias(alias);
  else if (conversationId) openConversation(conversationId, 'deeplink');
  return Boolean(alias || conversationId);
}
