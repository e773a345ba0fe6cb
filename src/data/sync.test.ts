import { rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CommonPowerSyncDatabase } from '@powersync/common';
import axios, { AxiosError, type AxiosResponse, type InternalAxiosRequestConfig } from 'axios';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { apiClient } from '@/api/api-client';
import { signInWithPassword } from '@/api/auth-requests';
import { storeUserSession } from '@/api/session';
import { settings } from '@/platform/settings';
import { type RunningServer, startServer } from '../../server/start';
import { openSynced, signIn, type TestPerson } from '../../server/test-person';
import { ContactRepository } from './contact-repository';
import { ConversationRepository } from './conversation-repository';
import { MessageRepository } from './message-repository';
import { PowerSyncManager } from './power-sync-manager';
import { LocalPowerSyncConnector } from './sync-connector';

const file = join(tmpdir(), `mivra-sync-${process.pid}.db`);
const quick = { retryDelayMs: 30, crudUploadThrottleMs: 5 };
const manager = PowerSyncManager.getInstance();

let server: RunningServer;
let other: TestPerson;
/** the same person's other device */
let otherDevice: CommonPowerSyncDatabase;
let conversationId: string;

type Fault = number | 'reply lost';
/** what happens to the next changes that this device uploads, by method */
const faults: [method: string, fault: Fault][] = [];
const sent: string[] = [];
const network = axios.getAdapter(apiClient.defaults.adapter);

async function faultyNetwork(config: InternalAxiosRequestConfig) {
  const isUpload = !config.url?.endsWith('/powersync/token');
  const method = config.method ?? 'get';
  if (isUpload) sent.push(`${method} ${config.url?.split('/api/')[1]?.replace(/[0-9a-f-]{36}/g, 'ID')}`);
  const [wanted, fault] = faults[0] ?? [];
  if (!isUpload || wanted !== method || fault === undefined) return network(config);
  faults.shift();
  if (fault === 'reply lost') {
    await network(config);
    throw new AxiosError('The connection was lost', 'ECONNRESET', config);
  }
  const response = { status: fault, data: {}, config, headers: {}, statusText: '' } as AxiosResponse;
  throw new AxiosError(`Answered ${fault}`, undefined, config, undefined, response);
}

const device = () => {
  const { db, powerSync } = manager.getPowerSyncInstance();
  return {
    powerSync,
    conversations: new ConversationRepository(db, powerSync),
    contacts: new ContactRepository(db, powerSync),
    messages: new MessageRepository(db, powerSync),
  };
};

async function connect() {
  const connector = new LocalPowerSyncConnector(device().powerSync, quick);
  await connector.connectToLocal();
  return connector;
}

const TABLES = {
  conversations: 'name, is_private, updated_at',
  conversation_participants: 'user_id, status, is_pinned, is_muted',
  contacts: 'contact_user_id, is_favorite, custom_nickname',
  message_reactions: 'message_id, user_id, emoji',
  message_read_receipts: 'message_id, user_id',
};

async function everything(powerSync: CommonPowerSyncDatabase) {
  const rows: Record<string, unknown[]> = {};
  for (const [table, columns] of Object.entries(TABLES))
    rows[table] = await powerSync.getAll(`SELECT id, ${columns} FROM ${table} ORDER BY id`);
  return rows;
}

/** Nothing waits any more, and this device shows what the server gives the other one. */
async function agreed() {
  await vi.waitFor(
    async () => {
      expect((await device().powerSync.getUploadQueueStats()).count).toBe(0);
      expect(await everything(device().powerSync)).toEqual(await everything(otherDevice));
    },
    { timeout: 10_000, interval: 20 },
  );
  return everything(otherDevice);
}

const start = async (port = 0) => {
  server = await startServer({ port, file, syncHeartbeatMs: 50 });
  settings.serverUrl = server.url;
};

beforeAll(async () => {
  for (const level of ['info', 'warn', 'error', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  await start();
  const [mara] = server.people;
  await storeUserSession(await signInWithPassword(mara?.email ?? '', mara?.password ?? ''));
  other = await signIn(server, mara?.email, 'other-device');
  otherDevice = await openSynced(other);
  apiClient.defaults.adapter = faultyNetwork;
  await connect();
  await device().powerSync.waitForFirstSync();
  const [group] = await otherDevice.getAll<{ id: string }>("SELECT id FROM conversations WHERE type = 'group'");
  conversationId = group?.id ?? '';
});
beforeEach(() => {
  faults.length = 0;
  sent.length = 0;
});
afterAll(async () => {
  await device().powerSync.close();
  await otherDevice.close();
  await server.close();
  for (const suffix of ['', '-wal', '-shm']) rmSync(file + suffix, { force: true });
});

const react = (emoji: string) => device().messages.toggleReaction('m1', other.id, 'Mara', emoji, conversationId);
const pin = (isPinned: boolean) => device().conversations.setPinned(other.id, [conversationId], isPinned);

it.each<{ name: string; faults: typeof faults; change: () => Promise<unknown>; requests: string[] }>([
  {
    name: 'an answer of 500 twice, and the changes before it are not sent again',
    faults: [
      ['post', 500],
      ['post', 500],
    ],
    change: async () => {
      await pin(true);
      await react('👍');
    },
    requests: ['put participants/ID', 'post message-reactions', 'post message-reactions', 'post message-reactions'],
  },
  {
    name: 'a lost reply to a new row: 409 counts as done',
    faults: [['post', 'reply lost']],
    change: () => react('🎉'),
    requests: ['post message-reactions', 'post message-reactions'],
  },
  {
    name: 'a lost reply to a removal: 404 counts as done',
    faults: [['delete', 'reply lost']],
    change: () => react('🎉'),
    requests: ['delete message-reactions/ID', 'delete message-reactions/ID'],
  },
  {
    name: "a change that is refused for good gives way to the server's row, and later changes go on",
    faults: [['put', 422]],
    change: async () => {
      await device().conversations.updateConversation(conversationId, { name: 'Refused' });
      await pin(false);
    },
    requests: ['put conversations/ID/powersync', 'put participants/ID'],
  },
])('survives $name', async ({ faults: planned, change, requests }) => {
  faults.push(...planned);
  await change();
  const rows = await agreed();
  expect(sent).toEqual(requests);
  expect(JSON.stringify(rows)).not.toContain('Refused');
});

it('shows the changes of the tables above on both sides', async () => {
  const rows = await agreed();
  expect(rows.message_reactions).toMatchObject([{ emoji: '👍', user_id: other.id }]);
  expect(rows.conversation_participants).toContainEqual(expect.objectContaining({ user_id: other.id, is_pinned: 0 }));
});

it('finishes what a killed client had begun, once', async () => {
  const contact = (await everything(otherDevice)).contacts?.[0] as { id: string };
  const killed = device().powerSync;
  // The server has the first change when the app dies; the second was only written down.
  faults.push(['put', 'reply lost'], ['put', 500], ['put', 500]);
  await device().contacts.updateContact(contact.id, { isFavorite: true });
  await react('🚀');
  await vi.waitFor(() => expect(sent).toContain('put contacts/ID'));
  await killed.disconnect();
  await pin(true);
  manager.reset();
  expect(device().powerSync).not.toBe(killed);
  await connect();
  const rows = await agreed();
  expect(rows.contacts).toContainEqual(expect.objectContaining({ id: contact.id, is_favorite: 1 }));
  expect(rows.message_reactions).toHaveLength(2);
  expect(rows.conversation_participants).toContainEqual(expect.objectContaining({ user_id: other.id, is_pinned: 1 }));
  await killed.close();
});

it('goes on after the server restarted and every token had expired', async () => {
  const { port } = server;
  await server.close();
  await react('🚀');
  await pin(false);
  await start(port);
  const rows = await agreed();
  expect(rows.message_reactions).toHaveLength(1);
});
