/*
 * Looks up a conversation in the device's own store and gives its name, unless it is a direct one.
 * The hook keeps the result together with the id it was asked for.
 */
import { useEffect, useState } from 'react';
import { readSession } from '@/api/session/session';
import { getConversationName } from '@/chat/people-names';
import type { UserData } from '@/chat/user-data';
import { StoredConversations } from '@/data/conversations/stored-conversations';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { log } from '@/platform/basics/log';

async function groupName(conversationId: string) {
  const { db, powerSync } = getPowerSyncInstance();
  const conversation = await new StoredConversations(db, powerSync).getConversation(conversationId);
  // An unknown conversation and one for two look the same to the caller: no name.
  if (!conversation || conversation.type === 'direct') return undefined;
  const person = (await readSession())?.userData as Partial<UserData> | undefined;
  return getConversationName(conversation, person?._id);
}

/** Whose call it is when it isn't one for two. Calls lie above all that knows the conversation on the screen. */
export function useGroupName(conversationId: string | null): string | undefined {
  const [found, setFound] = useState<{ conversationId: string; name?: string }>();
  useEffect(() => {
    if (!conversationId) return;
    // A failed lookup is only logged, so the caller goes on without a name.
    groupName(conversationId).then(
      (name) => setFound({ conversationId, name }),
      (failure) => log.warn('[Calls] Whose call it is is unknown:', failure),
    );
  }, [conversationId]);
  // After a change of conversation the old result is still in state until the new one comes;
  // comparing ids keeps the wrong name off the screen.
  return found?.conversationId === conversationId ? found?.name : undefined;
}
