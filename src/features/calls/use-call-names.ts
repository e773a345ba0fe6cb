import { useEffect, useState } from 'react';
import { readSession } from '@/api/session/session';
import { getConversationName, getParticipantDisplayName } from '@/chat/people-names';
import { StoredConversations } from '@/data/conversations/stored-conversations';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { log } from '@/platform/basics/log';

type CallNames = {
  /** whose call it is when it isn't one for two */
  group?: string;
  /** who calls, or is called */
  person?: string;
};

async function namesOf(conversationId: string, callerId?: string): Promise<CallNames> {
  const { db, powerSync } = getPowerSyncInstance();
  const conversation = await new StoredConversations(db, powerSync).getConversation(conversationId);
  if (!conversation) return {};
  const name = getConversationName(conversation, (await readSession())?.user._id);
  if (conversation.type === 'direct') return { person: name };
  const caller = conversation.participants.find(({ userId }) => userId === callerId);
  return { group: name, person: caller && getParticipantDisplayName(caller) };
}

/**
 * What this device calls those who talk: the server could put a sentence where a name stands. Calls lie above all that knows the conversation
 * on the screen.
 */
export function useCallNames(conversationId: string | null, callerId?: string): CallNames {
  const [found, setFound] = useState<CallNames & { conversationId: string }>();
  useEffect(() => {
    if (!conversationId) return;
    namesOf(conversationId, callerId).then(
      (names) => setFound({ ...names, conversationId }),
      (failure) => log.warn('[Calls] Whose call it is is unknown:', failure),
    );
  }, [conversationId, callerId]);
  return found?.conversationId === conversationId ? found : {};
}
