import type { LockContext } from '@powersync/common';
import { rowsOf } from './search/search-index';

/** Friends whom the person has verified here, but not on the device that has written a copy. */
export type DoubtedFriends = {
  ids: string[];
  /** what the copy has in their names, and may be somebody else's words */
  messageIds: string[];
};

const value = (row: string, column: string) => `json_extract(${row}.data, '$.${column}')`;
const COMPARED = `(max(${value('t', 'verified_at')}) IS NOT NULL OR max(${value('t', 'needs_agreement')}) = 1)`;

/**
 * That device may have believed somebody whom the server signed in as them. Texts from before the person compared numbers may be of devices
 * that were gone by then: those come in, but change nothing that is here.
 */
export async function findDoubted(tx: LockContext, userId: string, hasTrust: boolean): Promise<DoubtedFriends> {
  const [messages, trust] = ['messages', 'signal_trust_state'].map(rowsOf) as [string, string];
  const person = value('t', 'user_id');
  const verifiedThere = hasTrust
    ? `SELECT ${person} FROM copy.${trust} AS t WHERE json_valid(t.data) GROUP BY ${person} HAVING ${COMPARED}`
    : 'SELECT NULL WHERE 0';
  const friends = await tx.getAll<{ id: string; since: string; identities: string }>(
    `SELECT ${person} AS id, ifnull(min(${value('t', 'verified_at')}), '') AS since,
       json_group_array(${value('t', 'identity_key_fingerprint')}) FILTER (WHERE ifnull(${value('t', 'needs_agreement')}, 0) = 0) AS identities
     FROM main.${trust} AS t WHERE ${person} <> ? GROUP BY ${person} HAVING ${COMPARED} AND ${person} NOT IN (${verifiedThere})`,
    [userId],
  );
  if (!friends.length) return { ids: [], messageIds: [] };
  const found = await tx.getAll<{ id: string }>(
    `WITH friends AS MATERIALIZED (SELECT value ->> 'id' AS id, value ->> 'since' AS since, value ->> 'identities' AS identities FROM json_each(?))
     SELECT old.id FROM copy.${messages} AS old JOIN friends ON friends.id = CASE WHEN json_valid(old.data) THEN ${value('old', 'sender_id')} END
     WHERE json_valid(old.data) AND json_valid(${value('old', 'metadata')})
     AND (ifnull(${value('old', 'updated_at')}, '') >= since OR old.id IN (SELECT id FROM main.${messages}))
     AND EXISTS (SELECT 1 FROM json_each(${value('old', 'metadata')}, '$.hands') AS hand WHERE hand.value NOT IN (SELECT value FROM json_each(identities)))`,
    [JSON.stringify(friends)],
  );
  return { ids: friends.map(({ id }) => id), messageIds: found.map(({ id }) => id) };
}
