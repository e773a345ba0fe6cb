import { parseAddLink } from './add-link';
import { conversationIn } from './conversation-link';
import { openConversation } from './open-conversation';
import { useQrConnectStore } from './qr-connect-store';
import { ShareIntentModule } from './share-intent';

/** Leads to the person, the conversation or the share that a link names, after signing in if need be. False for a link that names none. */
export function followLink(url: string): boolean {
  const alias = parseAddLink(url);
  if (alias) useQrConnectStore.getState().setPendingAlias(alias);
  // A text that is shared may well hold the address of a conversation.
  if (alias || ShareIntentModule.takeLink(url)) return true;
  const conversationId = conversationIn(url);
  if (conversationId) openConversation(conversationId, 'deeplink');
  return Boolean(conversationId);
}
