import { newId } from '@/platform/basics/ids';
import type { MessageMedia } from '../schema/messages';

type Named = Pick<MessageMedia, 'id' | 'messageId'> & Partial<Pick<MessageMedia, 'metadata'>>;
const namesOf = ({ id, messageId, metadata }: Named) => [id, metadata?.sentAs ?? id].map((name) => `${messageId} ${name}`);
export const isSameAttachment = (one: Named, other: Named) => namesOf(one).some((name) => namesOf(other).includes(name));

/**
 * The ids of attachments are their senders' choice, and count within their message: somebody may send a file under the id of another one's
 * photo, which then gets an id of its own here. Gives the items that aren't among the `stored` ones: all that have one of their ids, or belong
 * to one of their messages.
 */
export function newAttachments<Item extends Named>(items: Item[], stored: Named[]): Item[] {
  const known = new Set(stored.flatMap(namesOf));
  const taken = new Set(stored.map(({ id }) => id));
  return items.flatMap((item) => {
    if (namesOf(item).some((name) => known.has(name))) return [];
    const added = taken.has(item.id) ? { ...item, id: newId(), metadata: { ...item.metadata, sentAs: item.id } } : item;
    taken.add(added.id);
    for (const name of namesOf(added)) known.add(name);
    return added;
  });
}
