/*
 * Fills a client's database with a heavy user's data, 100,000 messages in 300 conversations and
 * what hangs on them, and copies it into a plain SQLite file to compare with. One seeded generator
 * feeds words, senders and texts, so the same calls in the same order give the same content.
 * openHeavyClient() puts messages in through their repository and the other tables straight into
 * the sync tables. openPlainTwin() reads that database's file, so it has to come after the
 * filling.
 */
import type { CommonPowerSyncDatabase } from '@powersync/common';
import Sqlite from 'better-sqlite3';
import { type Column, getTableColumns, getTableName } from 'drizzle-orm';
import { getTableConfig } from 'drizzle-orm/sqlite-core';
import { ConversationRepository } from '@/data/conversations/conversation-repository';
import { MessageRepository } from '@/data/messages/message-repository';
import { conversationParticipants, conversations } from '@/data/schema/conversations';
import { messageLinks, messageMedia, messageReactions, messageReadReceipts, messages } from '@/data/schema/messages';
import { contacts } from '@/data/schema/people';
import { AppSchema } from '@/data/schema/schema';
import { openDatabase } from '../test/open-database';

type Row = Record<string, string | number | null>;

const MESSAGES = 100_000;
const CONVERSATIONS = 300;
/**
 * In every conversation: of the six participant rows each one gets, the first, where n % 6 is 0,
 * has this id. The others get u1 to u199.
 */
export const ME = 'u0';
/** the largest conversation, with every fourteenth message */
export const LARGEST = 'c0';

/**
 * A linear congruential generator. Math.imul keeps the product to 32 bits and >>> 0 makes it
 * unsigned, so dividing by 2 ** 32 stays below 1 and the result lies between 0 and below - 1.
 */
function random(seed: number) {
  let state = seed;
  return (below: number) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}
const pick = random(7);

/** Common letters, and few words that are frequent: any first letter stands in about half of all messages. */
const letters = 'etaoinshrdlucmfwypvbgkqjxz';
/**
 * The first 101 words have two to four letters, the others two to eight. The smaller of two picks
 * favours the front of the letters.
 */
const words = Array.from({ length: 4000 }, (_, n) =>
  Array.from({ length: 2 + pick(n > 100 ? 7 : 3) }, () => letters[Math.min(pick(26), pick(26))]).join(''),
);
/**
 * The fourth power in text() crowds the picks at the front: a draw of 5,000 gives word 250, and
 * every draw up to 1,257 gives word 0.
 */
export const frequentWords = words.slice(0, 5);
/** What somebody writes. */
export const text = () => Array.from({ length: 6 + pick(14) }, () => words[Math.floor(4000 * (pick(10_000) / 10_000) ** 4)]).join(' ');

const time = (n: number) => new Date(1_700_000_000_000 + n * 60_000).toISOString();
export const messageId = (n: number) => `m${String(n).padStart(7, '0')}`;
const conversationOf = (n: number) => `c${n % 14 ? n % CONVERSATIONS : 0}`;

/**
 * A conversation given here replaces the usual spread, in which message 14 goes to c0 and 15 to
 * c15. The same range repeats ids and times but not texts and senders, since the generator has
 * moved on.
 */
export const received = (from: number, count: number, conversationId?: string) =>
  Array.from({ length: count }, (_, i) => ({
    id: messageId(from + i),
    conversationId: conversationId ?? conversationOf(from + i),
    senderId: `u${pick(200)}`,
    senderDeviceId: 'phone',
    content: text(),
    status: 'delivered' as const,
    createdAt: time(from + i),
    updatedAt: time(from + i),
  }));

const rows = (count: number, row: (n: number) => Row) => Array.from({ length: count }, (_, n) => row(n));
/**
 * Follows the same rule as received(), so the conversation noted beside a message id is the one
 * that message is in. Receipts pass n >> 1, so rows 0 and 1 both belong to message 0.
 */
const attached = (n: number) => ({ message_id: messageId(n), conversation_id: conversationOf(n) });

/** Everything but the messages, by table. */
const surroundings = (): Record<string, Row[]> => ({
  conversations: rows(CONVERSATIONS, (n) => ({
    id: `c${n}`,
    type: 'group',
    name: words[n] ?? '',
    last_message_id: messageId(MESSAGES - 1 - n),
    updated_at: time(MESSAGES - n),
  })),
  conversation_participants: rows(CONVERSATIONS * 6, (n) => ({
    id: `p${n}`,
    conversation_id: `c${Math.floor(n / 6)}`,
    user_id: `u${n % 6 ? 1 + ((n * 7) % 199) : 0}`,
    user_alias: words[n] ?? '',
    status: 'active',
  })),
  contacts: rows(200, (n) => ({
    id: `k${n}`,
    owner_user_id: ME,
    contact_user_id: `u${n}`,
    alias: words[n] ?? '',
    first_name: words[n * 3] ?? '',
  })),
  message_read_receipts: rows(200_000, (n) => ({ id: `r${n}`, ...attached(n >> 1), user_id: `u${n % 200}`, read_at: time(n) })),
  message_reactions: rows(20_000, (n) => ({ id: `x${n}`, ...attached(n * 5), user_id: `u${n % 200}`, emoji: '👍', created_at: time(n) })),
  message_media: rows(20_000, (n) => ({
    id: `a${n}`,
    ...attached(n * 5),
    name: 'a.jpg',
    type: 'image/jpeg',
    size: 1,
    metadata: '{}',
    created_at: time(n * 5),
  })),
  message_links: rows(10_000, (n) => ({
    id: `l${n}`,
    ...attached(n * 10),
    url: 'https://mivra.example',
    metadata: '{}',
    created_at: time(n * 10),
  })),
});

/** The client's own database. The rows of its tables are written the way the sync stream does. */
export async function openHeavyClient() {
  const { db, powerSync, close } = await openDatabase();
  const messagesRepo = new MessageRepository(db, powerSync);
  const conversationsRepo = new ConversationRepository(db, powerSync);
  await messagesRepo.setupSearch();
  await conversationsRepo.setupSearch();
  for (let n = 0; n < MESSAGES; n += 10_000) await messagesRepo.upsertMany(received(n, 10_000));
  for (const [table, list] of Object.entries(surroundings())) {
    // The internal table takes an id and the other columns as JSON. Writing there goes past the
    // view's triggers, which would queue each row for upload as a local change.
    const internal = AppSchema.tables.find(({ name }) => name === table)?.internalName;
    await powerSync.executeBatch(
      `INSERT INTO ${internal}(id, data) VALUES (?, ?)`,
      list.map(({ id, ...columns }) => [id, JSON.stringify(columns)]),
    );
  }
  return { db, powerSync, messagesRepo, conversationsRepo, close };
}

const TWINS = [
  messages,
  messageReadReceipts,
  messageReactions,
  messageMedia,
  messageLinks,
  conversations,
  conversationParticipants,
  contacts,
];

/** The same rows in plain tables with the same indexes and search entries, asked without any layer between. */
export async function openPlainTwin(powerSync: CommonPowerSyncDatabase) {
  const [{ file }] = (await powerSync.getAll('PRAGMA database_list')) as [{ file: string }];
  // The twin gets the same setting, or the two would differ in what a commit costs.
  const { synchronous } = await powerSync.get<{ synchronous: number }>('PRAGMA synchronous');
  const plain = new Sqlite(`${file}-plain`);
  plain.pragma('journal_mode = WAL');
  plain.pragma(`synchronous = ${synchronous}`);
  plain.exec(`ATTACH '${file}' AS client;
    CREATE VIRTUAL TABLE messages_fts USING fts5(message_id UNINDEXED, content, conversation_id UNINDEXED, prefix='1 2')`);
  for (const table of TWINS) {
    const name = getTableName(table);
    // The order of the columns counts, because the copy below uses SELECT * and matches them by
    // position.
    const columns = Object.values(getTableColumns(table)).map(
      (column) => `${column.name} ${column.primary ? 'TEXT PRIMARY KEY' : column.getSQLType()}`,
    );
    plain.exec(`CREATE TABLE main.${name} (${columns})`);
    for (const { config } of getTableConfig(table).indexes)
      plain.exec(`CREATE INDEX main.${config.name} ON ${name} (${config.columns.map((column) => (column as Column).name)})`);
  }
  // Stands before the rows are copied, so that the copy itself fills the search table.
  plain.exec(`CREATE TRIGGER main.entry AFTER INSERT ON messages BEGIN
    INSERT INTO messages_fts(rowid, message_id, content, conversation_id) VALUES (new.rowid, new.id, new.content, new.conversation_id);
  END`);
  for (const table of TWINS) plain.exec(`INSERT INTO main.${getTableName(table)} SELECT * FROM client.${getTableName(table)}`);
  plain.exec('DETACH client');
  return plain;
}
