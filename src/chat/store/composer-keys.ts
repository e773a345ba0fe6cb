type Named = { id: string; name?: string | null };

/** Begins the keys of screens on which something is shared or forwarded, whoever is picked there. */
export const NEW_SHARE_KEY = 'new_share';

/** The conversations that a composer serves, in the order of sending. */
export const normalizeConversationInput = <Item extends Named>(conversation: Item | null | undefined, conversations?: Item[]): Item[] =>
  conversations?.length ? conversations : conversation ? [conversation] : [];

/** A conversation's key is its id. */
export const isValidComposerKey = (key: string) => /^[\w:-]+$/.test(key);

export const getComposerDisplayName = (_key: string, list: Named[]) => list[0]?.name ?? '';
