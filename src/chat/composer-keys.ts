type Named = { id: string; name?: string | null };

/** What is being shared or forwarded while nobody has been picked yet. */
export const NEW_SHARE_KEY = 'new_share';

const SEPARATOR = ',';
const ID = /^[\w:-]+$/;

/** The conversations that a composer serves, in the order of sending. */
export const normalizeConversationInput = <Item extends Named>(conversation: Item | null | undefined, conversations?: Item[]): Item[] =>
  conversations?.length ? conversations : conversation ? [conversation] : [];

/** One conversation's key is its id; several share a key of all their ids. */
export const createComposerKey = (list: Named[]) => list.map(({ id }) => id).join(SEPARATOR);

export const parseComposerKey = (key: string): string[] => (key === NEW_SHARE_KEY ? [] : key.split(SEPARATOR));

export const isMultiConversationKey = (key: string) => key.includes(SEPARATOR);

export const isValidComposerKey = (key: string) => key === NEW_SHARE_KEY || key.split(SEPARATOR).every((id) => ID.test(id));

export const getComposerDisplayName = (_key: string, list: Named[]) => list[0]?.name ?? '';
