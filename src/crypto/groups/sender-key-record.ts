/** One sender key as it is stored, keys as base64. */
export type StoredSenderKey = {
  senderKeyId: number;
  chainKey: string;
  publicSigningKey: string;
  /** only this device's own keys */
  privateSigningKey?: string;
  /** the next message's place in the chain */
  iteration: number;
  /** keys of messages that were passed over, by iteration */
  skippedKeys?: [iteration: number, messageKey: string][];
  /** own keys: the epoch they were made for; received ones: the epoch they came with */
  groupEpoch?: number;
  /** received keys that opened something: the first place in the chain that was handed over */
  firstIteration?: number;
  /** received keys: the fingerprint of the identity that has handed it over */
  identity?: string;
};

/** What one sending device has for a conversation: its key and, lest unread messages are lost, the ones before it, newest first. */
export type SenderKeyRecord = StoredSenderKey & { formerKeys?: StoredSenderKey[] };

/** so many changes of members a device may miss and still open all that was written */
const KEPT = 20;

const idOf = (key: StoredSenderKey) => Number(key.senderKeyId ?? (key as { sender_key_id?: unknown }).sender_key_id);
const keysOf = ({ formerKeys = [], ...current }: SenderKeyRecord): StoredSenderKey[] => [current, ...formerKeys];

export const findSenderKey = (record: SenderKeyRecord | undefined, senderKeyId: number) =>
  record && keysOf(record).find((key) => idOf(key) === senderKeyId);

/**
 * The record with this key in it. A known key is updated where it stands. A new one becomes the current key, unless it comes late and
 * belongs to an earlier epoch.
 */
export function withSenderKey(record: SenderKeyRecord | undefined, key: StoredSenderKey): SenderKeyRecord {
  if (!record) return key;
  const keys = keysOf(record);
  const at = keys.findIndex((known) => idOf(known) === idOf(key));
  const isLate = (key.groupEpoch ?? 0) < (record.groupEpoch ?? 0);
  if (at >= 0) keys[at] = key;
  else keys.splice(isLate ? 1 : 0, 0, key);
  const [current = key, ...formerKeys] = keys.slice(0, KEPT + 1);
  return formerKeys.length > 0 ? { ...current, formerKeys } : current;
}
