import { useEffect, useRef } from 'react';
import { whenIdle } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { useDatabase } from '../use-database';

export type SearchKind = 'messages' | 'conversations' | 'contacts';

/** Prepares the indexes that a screen searches, once the screen stands. One that failed is tried again when the screen is next drawn. */
export function useLazySearch(kinds: SearchKind[] = []) {
  const { messagesRepo, conversationsRepo, contactsRepo } = useDatabase();
  const started = useRef(new Map<SearchKind, object>());

  useEffect(() => {
    const repositories = { messages: messagesRepo, conversations: conversationsRepo, contacts: contactsRepo };
    whenIdle(() => {
      for (const kind of kinds) {
        const repository = repositories[kind];
        if (!repository || started.current.get(kind) === repository) continue;
        started.current.set(kind, repository);
        repository.setupSearch().catch((failure) => {
          log.error(`[LazySearch] Failed to setup ${kind} search:`, failure);
          started.current.delete(kind);
        });
      }
    });
  }, [kinds, messagesRepo, conversationsRepo, contactsRepo]);
}
