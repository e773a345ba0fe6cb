type Named = { id: string; name?: string | null };

/** Begins the keys of screens on which something is shared or forwarded, whoever is picked there. */
export const NEW_SHARE_KEY = 'new_share';
const SEVERAL = 'several:';

/** The conversations that a composer serves, in the order of sending. */
export const normalizeConversationInput = <Item extends Named>(conversation: Item | null | undefined, conversations?: Item[]): Item[] =>
  conversations?.length ? conversations : conversation ? [conversation] : [];

/** A conversation's key is its id. What is written to several at once stands apart from what is written to each. */
export const createComposerKey = (list: Named[]): string =>
  list.length > 1 ? SEVERAL + list.map(({ id }) => id).join() : (list[0]?.id ?? '');

export const isValidComposerKey = (key: string) => /^[\w:,-]+$/.test(key);

/** @public */
export const isMultiConversationKey = (key: string) => key.startsWith(SEVERAL);

/** @public The ids of the conversations that a key names. The key of a screen names none. */
export function parseComposerKey(key: string): string[] {
  if (isMultiConversationKey(key)) return key.slice(SEVERAL.length).split(',');
  return key.startsWith(NEW_SHARE_KEY) ? [] : [key];
}

export const getComposerDisplayName = (_key: string, list: Named[]) => list[0]?.name ?? '';
