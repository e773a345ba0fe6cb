import type { ChatMessage } from '@/chat/chat-message';
import { mergeMessages } from '@/chat/merge-messages';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import { WINDOW } from '@/chat/store/message-actions';
import { appState } from '@/platform/app/app-state';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { log } from '@/platform/basics/log';
import { openFastStore } from '@/platform/storage/fast-store';

const STORE = 'open-conversation';
const KEY = 'page';
type Page = { userId: string; conversationId: string; messages: ChatMessage[] };

let found: Page | null | undefined;

const forget = () => openFastStore(STORE).clear();
onClearPersonalData('open conversation', () => {
  found = null;
  forget();
});

/**
 * Stores the newest messages while the app is in the background, where the system may end it: the next start shows them before the
 * database is open. Returns its cleanup.
 */
export function keepLastPage(store: ChatStoreApi, conversationId: string): () => void {
  const keep = () => {
    const { user, messages, windowEnds, hasMoreMessages } = store.getState();
    if (!user || windowEnds[conversationId]) return;
    const window = messages[conversationId] ?? [];
    // Until the rows are read, the page of the last start is still on the screen.
    const shown = hasMoreMessages[conversationId] === undefined ? mergeMessages(lastPage(user.id, conversationId), window) : window;
    const page: Page = { userId: user.id, conversationId, messages: shown.slice(0, WINDOW) };
    openFastStore(STORE).write(KEY, JSON.stringify(page));
  };
  const stop = appState.onChange((state) => {
    try {
      // In the foreground messages can be deleted, and must not survive in this copy.
      if (state === 'background') keep();
      else forget();
    } catch (failure) {
      log.warn('The open conversation will be blank for a moment after a restart:', failure);
    }
  });
  return () => {
    stop();
    forget();
  };
}

/** What the conversation showed when the app was ended, until the database is open. */
export function lastPage(userId: string | undefined, conversationId: string): ChatMessage[] {
  if (found === undefined) {
    try {
      found = JSON.parse(openFastStore(STORE).read(KEY) ?? 'null') as Page | null;
      forget();
    } catch {
      found = null;
    }
  }
  return found?.userId === userId && found?.conversationId === conversationId ? found.messages : [];
}

/** To be called once the rows have been read. */
export const dropLastPage = () => {
  found = null;
};
