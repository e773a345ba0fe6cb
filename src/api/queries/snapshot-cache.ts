/*
 * Keeps copies of conversations by id in a bounded list of recent entries. Setting one copies it,
 * stamps it with the current time and writes the list out; getting one moves it up in the list and
 * hands out another copy. One instance made at module load serves the exported functions and is
 * emptied when personal data is cleared.
 */
import type { ChatConversation } from '@/chat/chat-message';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { clock } from '@/platform/basics/clock';
import { isRecord } from '@/platform/basics/is-record';
import type { FastStore } from '@/platform/storage/key-value.types';
import { openRecentEntries } from '@/platform/storage/recent-entries';

type Entry = { conversation: ChatConversation; updatedAt: number };

/**
 * A JSON round trip cuts shared references, but turns a Date into a string and drops undefined
 * fields.
 */
const copy = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value));

/** The last known state of the conversations opened lately, so that one shows its name and people before any query has run. */
export function createSnapshotCache(openStore?: () => FastStore) {
  const entries = openRecentEntries<Entry>({
    name: 'conversation-snapshot-cache',
    logName: 'conversationSnapshotCache',
    capacity: 64,
    maxAgeMs: 7 * 24 * 60 * 60 * 1000,
    isEntry: ({ conversation }) => isRecord(conversation) && typeof conversation.id === 'string',
    openStore,
  });

  return {
    getConversationSnapshot(id: string): ChatConversation | null {
      const entry = entries.get(id);
      if (!entry) return null;
      // Putting the entry back marks it as just used. Its updatedAt stays, so reading doesn't
      // extend the seven days.
      entries.put(id, entry);
      return copy(entry.conversation);
    },
    setConversationSnapshot(id: string, conversation: ChatConversation | null | undefined) {
      // A null conversation leaves an earlier snapshot in place.
      if (!id || !conversation?.id) return;
      entries.put(id, { conversation: copy(conversation), updatedAt: clock.now() });
      entries.write();
    },
    clear: entries.clear,
  };
}

const conversationSnapshotCache = createSnapshotCache();
export const { getConversationSnapshot, setConversationSnapshot } = conversationSnapshotCache;

onClearPersonalData('conversation snapshots', conversationSnapshotCache.clear);
