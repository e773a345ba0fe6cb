/*
 * Brings what another tab has written into this tab's store. Arrivals are noted at once; the rest
 * waits in a queue under the conversation's id, so that two pieces of news don't change one window
 * at the same time. Each turn reads the rows again, replaces or drops changed messages, then shows
 * history and arrivals.
 */
import type { ChatMessage } from '@/chat/chat-message';
import { newestFirst } from '@/chat/message-order';
import type { StoredNews } from '@/device/other-tabs';
import type { OwnDevice } from '@/device/own-device';
import { endEditOf, showHistory } from '@/device/shown-messages';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { workQueue } from '@/platform/basics/work-queue';

/** Shows what other tabs have stored, from the rows. Gives back the function that ends it. */
export function followTabs(device: OwnDevice): () => void {
  const inTurn = workQueue();
  return device.otherTabs.follow((news) => {
    device.noteArrivals(news.arrived ?? []);
    inTurn(news.conversationId, () => showStored(device, news)).catch((failure) =>
      log.error('[Messages] What another tab has stored is not shown:', failure),
    );
  });
}

async function showStored(device: OwnDevice, { conversationId, arrived = [], changed = [], moved = [] }: StoredNews) {
  const { store, messages, shown } = device;
  if (changed.length) events.emit('messagesChanged', changed);
  const window = () => store.getState().messages[conversationId] ?? [];
  // With nothing loaded and the conversation closed there is no window to mend, but listeners of
  // messagesChanged have been told by then.
  if (!window().length && !shown.isOpen(conversationId)) return;
  const isShown = (id: string) => window().some((message) => message.id === id);
  // An arrival that the window already holds is left out: with a and b arrived and a shown, only b
  // counts as news.
  const news = arrived.filter((id) => !isShown(id));
  const others = changed.filter(isShown);
  const rows = await messages.getMessagesByIds([...news, ...others], conversationId);
  if (others.length) {
    const found = new Map<string, ChatMessage>(rows.map((row) => [row.id, row]));
    const isChanged = new Set(others);
    // A message without a row was deleted.
    endEditOf(
      device,
      conversationId,
      others.filter((id) => found.get(id)?.deletedAt !== null),
    );
    // A changed message without a row turns into an empty list, which flatMap removes. The sort
    // comes after, as a fresh row may belong in another place.
    store
      .getState()
      .setMessages(conversationId, (current) =>
        current.flatMap((message) => (isChanged.has(message.id) ? (found.get(message.id) ?? []) : message)).sort(newestFirst),
      );
  }
  await showHistory(device, conversationId, moved);
  const isNews = new Set(news);
  shown.showArrivals(rows.filter(({ id }) => isNews.has(id)));
}
