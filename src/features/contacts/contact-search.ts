/*
 * Runs a debounced contact search and publishes its state as partial changes. Each keystroke
 * restarts a timer; when it fires, the search is marked active, the repository is asked, and the
 * rows are published unless a newer question or a cancel has come in between. The hook merges
 * these changes into React state and builds a new search when the repository or the owner changes.
 */
import { useEffect, useMemo, useState } from 'react';
import type { ContactRepository } from '@/data/people/contact-repository';
import type { Contact } from '@/data/schema/people';
import { type SearchKind, useLazySearch } from '@/data/search/use-lazy-search';
import { log } from '@/platform/basics/log';

type Scope = { contactsRepo: Pick<ContactRepository, 'searchContactsFTS'> | null; ownerUserId: string | undefined };
type ContactSearch = { isSearchActive: boolean; searchResults: Contact[]; searchQuery: string };

const QUIET_MS = 300;
const LIMIT = 50;
const KINDS: SearchKind[] = ['contacts'];
const IDLE: ContactSearch = { isSearchActive: false, searchResults: [], searchQuery: '' };

/** Asks once the typing pauses. The answer to an older question never takes the place of a newer one. */
export function createContactSearch({ contactsRepo, ownerUserId }: Scope, publish: (change: Partial<ContactSearch>) => void) {
  let question = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function answer(searchQuery: string) {
    // Checked again after the await: if 'ali' got 1 and 'alina' got 2, a late answer to 'ali'
    // finds 1 !== 2 and is dropped.
    const mine = ++question;
    // The counter has already gone up here, so emptying the field also drops a query that is still
    // under way.
    if (!searchQuery.trim() || !ownerUserId) return publish({ ...IDLE, searchQuery });
    publish({ searchQuery, isSearchActive: true });
    let searchResults: Contact[] = [];
    try {
      searchResults = (await contactsRepo?.searchContactsFTS(ownerUserId, searchQuery, LIMIT)) ?? [];
    } catch (failure) {
      log.error('Failed to search contacts:', failure);
    }
    // A failed query or a missing repository ends here with an empty list. isSearchActive stays
    // true, since it means that a search is shown, not that one is loading.
    if (mine === question) publish({ searchResults });
  }

  const cancel = () => {
    question++;
    clearTimeout(timer);
  };
  return {
    cancel,
    handleSearch(text: string) {
      clearTimeout(timer);
      timer = setTimeout(answer, QUIET_MS, text);
    },
    clearSearch() {
      cancel();
      publish(IDLE);
    },
  };
}

/** The person's own contacts, found on the device. */
export function useContactSearch({ contactsRepo, ownerUserId }: Scope) {
  const [state, setState] = useState(IDLE);
  useLazySearch(KINDS);
  const search = useMemo(
    () => createContactSearch({ contactsRepo, ownerUserId }, (change) => setState((before) => ({ ...before, ...change }))),
    [contactsRepo, ownerUserId],
  );
  // Runs when the search is replaced or the component unmounts, so neither a waiting timer nor a
  // late answer of the old search reaches the state.
  useEffect(() => search.cancel, [search]);
  return { ...state, handleSearch: search.handleSearch, clearSearch: search.clearSearch };
}
