import { shareIntake } from '@/platform/system/share-intake';
import { parseAddLink } from './add-link';
import { conversationIn } from './conversation-link';
import { openConversation } from './open-conversation';
import { useQrConnectStore } from './qr-connect-store';
import { itemsOfLink } from './share-items';
import { receiveShare } from './share-store';

/** Leads to the person, the conversation or the share that a link names, after signing in if need be. False for a link that names none. */
export function followLink(url: string): boolean {
  const alias = parseAddLink(url);
  const shared = itemsOfLink(url, shareIntake.folder);
  // A text that is shared may well hold the address of a conversation.
  const conversationId = shared ? undefined : conversationIn(url);
  if (alias) useQrConnectStore.getState().setPendingAlias(alias);
  else if (shared) receiveShare(shared);
  else if (conversationId) openConversation(conversationId, 'deeplink');
  return Boolean(alias || conversationId || shared);
}
