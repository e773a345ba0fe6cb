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

/** Keeps what is on the screen for as long as the app is away, and may be ended. Gives back the function that ends it. */
export function keepLastPage(store: ChatStoreApi, conversationId: string): () => void {
  const keep = () => {
    const { user, messages, windowEnds, hasMoreMessages } = store.getState();
    if (!user || windowEnds[conversationId]) return;
    const window = messages[conversationId] ?? [];
    // The app may be ended again before the rows were read.
    const shown = hasMoreMessages[conversationId] === undefined ? mergeMessages(lastPage(user.id, conversationId), window) : window;
    const page: Page = { userId: user.id, conversationId, messages: shown.slice(0, WINDOW) };
    openFastStore(STORE).write(KEY, JSON.stringify(page));
  };
  const stop = appState.onChange((state) => {
    try {
      // What is deleted from now on must not be left here.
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

/** The rows are there, and know better. */
export const dropLastPage = () => {
  found = null;
};
