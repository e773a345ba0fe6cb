/** Columns that hold JSON as text. */
const JSON_FIELDS: Record<string, string[]> = {
  messages: ['edit_history', 'mentions', 'thread_info', 'metadata', 'reply_media', 'location_data'],
  message_media: ['metadata'],
  message_links: ['metadata'],
};

/** Flags that the server takes as booleans. It takes all others as the stored 0 or 1. */
const BOOLEAN_FIELDS: Record<string, string[]> = {
  messages: ['is_edited'],
  conversations: ['message_sync_enabled', 'is_private', 'is_encrypted'],
  contacts: ['is_favorite', 'is_online', 'is_blocked'],
};

export type ColumnValues = Record<string, unknown>;

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** Turns stored values into those that the server expects. */
export function transformOpData(table: string, data: ColumnValues): ColumnValues {
  const body = { ...data };
  for (const field of JSON_FIELDS[table] ?? []) if (typeof body[field] === 'string') body[field] = parsed(body[field]);
  for (const field of BOOLEAN_FIELDS[table] ?? []) if (body[field] === 0 || body[field] === 1) body[field] = body[field] === 1;
  return body;
}
