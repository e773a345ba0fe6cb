/*
 * Keeps a shortened copy of the top of the home list as JSON, one entry per user id, and reads it
 * back synchronously. On the way in, rows are cut down and the unread counts become pairs; on the
 * way out, the text is parsed and returned as it stands. Failures on either path are logged and
 * not thrown, so a caller goes on without a kept list.
 */
import { getParticipantDisplayAvatar, getParticipantDisplayName } from '@/chat/people-names';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { log } from '@/platform/basics/log';
import { openFastStore } from '@/platform/storage/fast-store';
import type { ConversationWithNotifications } from './home-conversations';

type Item = ConversationWithNotifications;
export type HomeSnapshot = {
  items: Item[];
  /**
   * Pairs instead of a `Map`, which JSON would turn into an empty object.
   */
  unread: [conversationId: string, count: number][];
  archivedCount?: number;
  archivedUnreadCount?: number;
};

const NAME = 'home-list-snapshot';
/** A screenful: whoever scrolls further has waited long enough for the database. */
const ROWS = 12;
const LONGEST_PREVIEW = 200;
/** Larger groups keep only the person's own entry. */
const MOST_PEOPLE = 30;

/** Only what a row shows, and the conversation that opens from it. */
function shorten({ id, name, type, avatar, participants = [], lastMessage, latestNotification }: Item, userId: string): Partial<Item> {
  // A group of 30 is kept whole; one of 31 shrinks to the person's own entry, which pinning,
  // muting and archiving are read from.
  const people = participants.length > MOST_PEOPLE ? participants.filter((person) => person.userId === userId) : participants;
  return {
    id,
    name,
    type,
    avatar,
    participants: people.map(
      (person) =>
        ({
          id: person.id,
          userId: person.userId,
          userAlias: getParticipantDisplayName(person),
          userAvatar: getParticipantDisplayAvatar(person),
          status: person.status,
          isPinned: person.isPinned,
          isMuted: person.isMuted,
          mutedUntil: person.mutedUntil,
          isArchived: person.isArchived,
          updatedAt: person.userId === userId ? person.updatedAt : undefined,
        }) as (typeof people)[number],
    ),
    lastMessage: lastMessage && { ...lastMessage, content: lastMessage.content?.slice(0, LONGEST_PREVIEW) ?? null, details: null },
    latestNotification: latestNotification && { messageTimestamp: latestNotification.messageTimestamp },
    typingUsers: [],
  };
}

type Archive = Pick<HomeSnapshot, 'archivedCount' | 'archivedUnreadCount'>;

/** The top of the list as it was last seen, so that it stands on the screen before the database is open. */
export const keepHomeSnapshot = (userId: string, all: Item[], counts: Map<string, number>, archive: Archive) => {
  // Nothing is sorted here: the first twelve count as the top, so the list has to arrive in the
  // order it is shown in.
  const top = all.slice(0, ROWS);
  const items = top.map((item) => shorten(item, userId));
  // A conversation that has no entry in `counts` gets no pair, so being absent isn't the same as a
  // stored 0.
  const unread = top.flatMap(({ id }) => (counts.has(id) ? [[id, counts.get(id)]] : []));
  try {
    openFastStore(NAME).write(userId, JSON.stringify({ items, unread, ...archive }));
  } catch (failure) {
    log.warn('The top of the list could not be kept:', failure);
  }
};

export function readHomeSnapshot(userId: string | undefined): HomeSnapshot | null {
  try {
    const text = userId && openFastStore(NAME).read(userId);
    // Null stands alike for no user, nothing kept yet and text that can't be parsed.
    return text ? (JSON.parse(text) as HomeSnapshot) : null;
  } catch (failure) {
    log.warn('The top of the list could not be read:', failure);
    return null;
  }
}

// Registered as soon as the module loads; the store is opened only when the step runs.
onClearPersonalData('home list', () => openFastStore(NAME).clear());
