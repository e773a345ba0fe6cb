import { rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CommonPowerSyncDatabase } from '@powersync/common';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { apiClient } from '@/api/requests/api-client';
import { signInWithPassword } from '@/api/session/auth-requests';
import { storeUserSession } from '@/api/session/session';
import { ConversationRepository } from '@/data/conversations/conversation-repository';
import { MessageRepository } from '@/data/messages/message-repository';
import { ContactRepository } from '@/data/people/contact-repository';
import { PowerSyncManager } from '@/data/power-sync-manager';
import { events } from '@/platform/basics/events';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../../server/start';
import { openSynced, signIn, type TestPerson } from '../../server/test-person';
import { onRequest } from '../../test/on-request';
import { LocalPowerSyncConnector } from './sync-connector';

const file = join(tmpdir(), `mivra-sync-${process.pid}.db`);
const quick = { retryDelayMs: 30, crudUploadThrottleMs: 5 };
const manager = PowerSyncManager.getInstance();

let server: RunningServer;
let other: TestPerson;
/** the same person's other device */
let otherDevice: CommonPowerSyncDatabase;
let conversationId: string;

/** the changes that this device sent */
const sent: string[] = [];
const stopNoting = onRequest(({ method, url }) => {
  if (method !== 'GET') sent.push(`${method} ${url.split('/api/')[1]?.replace(/[0-9a-f-]{36}/g, 'ID')}`);
});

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

async function openOther() {
  other = await signIn(server, server.people[0]?.email, 'other-device');
  otherDevice = await openSynced(other);
}

beforeAll(async () => {
  for (const level of ['info', 'warn', 'error', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  server = await startServer({ file, syncHeartbeatMs: 50 });
  settings.serverUrl = server.url;
  const [mara] = server.people;
  await storeUserSession(await signInWithPassword(mara?.email ?? '', mara?.password ?? ''));
  await openOther();
  await connect();
  await device().powerSync.waitForFirstSync();
  const [group] = await otherDevice.getAll<{ id: string }>("SELECT id FROM conversations WHERE type = 'group'");
  conversationId = group?.id ?? '';
});
beforeEach(() => {
  sent.length = 0;
});
afterAll(async () => {
  stopNoting();
  await device().powerSync.close();
  await otherDevice.close();
  await server.close();
  for (const suffix of ['', '-wal', '-shm']) rmSync(file + suffix, { force: true });
});

const react = (emoji: string) => device().messages.toggleReaction('m1', other.id, 'Mara', emoji, conversationId);
const pin = (isPinned: boolean) => device().conversations.setPinned(other.id, [conversationId], isPinned);

it('finds people and conversations by what the server sent, through each of its changes', async () => {
  const { conversations, contacts } = device();
  await Promise.all([conversations.setupSearch(), contacts.setupSearch()]);
  const found = async (query: string) => {
    const hits = [...(await conversations.searchConversations(query, other.id)), ...(await contacts.searchContactsFTS(other.id, query))];
    return hits.map(({ id }) => id).sort();
  };
  const [jonas] = await otherDevice.getAll<{ id: string }>("SELECT id FROM contacts WHERE alias = 'Jonas'");
  const before = await found('jonas');
  expect(before).toContain(jonas?.id);
  expect(before).toContain(conversationId);

  await other.ask('PUT', `/api/conversations/${conversationId}/powersync`, { name: 'Monday swim' });
  await other.ask('PUT', `/api/contacts/${jonas?.id}`, { custom_nickname: 'Captain' });
  await vi.waitFor(async () => expect([await found('monday'), await found('captain')]).toEqual([[conversationId], [jonas?.id]]));
  expect(await found('jonas')).toEqual(before);
  expect(await found('hike')).toEqual([]);
});

it.each<{ name: string; fault: () => unknown; change: () => Promise<unknown>; requests?: string[]; notices?: string[] }>([
  {
    name: 'two answers of 500, without sending the change before it again',
    fault: () => server.controls.refuseChanges(500, { times: 2, path: '/api/message-reactions' }),
    change: async () => {
      await pin(true);
      await react('👍');
    },
    requests: ['PUT participants/ID', 'POST message-reactions', 'POST message-reactions', 'POST message-reactions'],
  },
  {
    name: 'a lost answer to a new row: the 409 that follows is no failure',
    fault: () => server.controls.loseAnswers(),
    change: () => react('🎉'),
    requests: ['POST message-reactions', 'POST message-reactions'],
  },
  {
    name: 'a lost answer to a removal: the 404 that follows is no failure',
    fault: () => server.controls.loseAnswers(),
    change: () => react('🎉'),
    requests: ['DELETE message-reactions/ID', 'DELETE message-reactions/ID'],
  },
  {
    name: "changes that are refused for good: the server's rows come back, and the person is told",
    fault: () => server.controls.refuseChanges(422, { times: 3 }),
    change: async () => {
      await device().conversations.updateConversation(conversationId, { name: 'Refused' });
      await pin(false);
      await device().contacts.blockStranger({ ownerUserId: other.id, contactUserId: 'stranger', alias: 'Refused', avatarUrl: null });
    },
    requests: ['PUT conversations/ID/powersync', 'PUT participants/ID', 'POST contacts'],
    notices: [
      'Your change was undone: only admins can change this group.',
      'The chat couldn’t be unpinned. Please try again.',
      'Your change to this contact was undone. Please try again.',
    ],
  },
  {
    name: "a network's own page in place of the answer: nothing is undone",
    fault: () => {
      const { send } = apiClient;
      const page = { status: 403, statusText: 'Forbidden', headers: {}, text: '<h1>Blocked by your school</h1>' };
      vi.spyOn(apiClient, 'send').mockImplementation(async (request) => {
        if (request.method === 'GET') return send(request);
        vi.mocked(apiClient.send).mockRestore();
        return page;
      });
    },
    change: async () => {
      const { id } = await device().powerSync.get<{ id: string }>('SELECT id FROM contacts');
      await device().contacts.updateContact(id, { customNickname: 'Skipper' });
    },
    requests: ['PUT contacts/ID'],
  },
  {
    name: 'tokens that expired, the sync token included',
    fault: async () => {
      server.controls.expireTokens('sync');
      server.controls.expireTokens('api');
      await otherDevice.close();
      await openOther();
    },
    change: () => pin(true),
  },
  {
    name: 'a server that is away for a while',
    fault: () => server.controls.stop().then(() => setTimeout(() => server.controls.start(), 200)),
    change: () => react('🚀'),
  },
])('survives $name', async ({ fault, change, requests, notices = [] }) => {
  const told: string[] = [];
  const stop = events.on('toast', (notice) => told.push(notice));
  await fault();
  await change();
  const rows = await agreed();
  stop();
  expect(told).toEqual(notices);
  if (requests) expect(sent).toEqual(requests);
  expect(JSON.stringify(rows)).not.toContain('Refused');
});

it('finishes once what a killed client had begun', async () => {
  const before = await agreed();
  expect(before.message_reactions).toMatchObject([{ emoji: '👍' }, { emoji: '🚀' }]);
  const { id } = await device().powerSync.get<{ id: string }>('SELECT id FROM contacts');
  const killed = device().powerSync;
  // The server has the first change when the app dies. It heard nothing of the others yet.
  server.controls.loseAnswers();
  await device().contacts.updateContact(id, { isFavorite: true });
  await react('🎈');
  await vi.waitFor(() => expect(sent).toContain('PUT contacts/ID'), { interval: 1 });
  await killed.disconnect();
  expect(new Set(sent)).toEqual(new Set(['PUT contacts/ID']));
  await pin(false);
  manager.reset();
  expect(device().powerSync).not.toBe(killed);
  await connect();
  const rows = await agreed();
  expect(rows.contacts).toContainEqual(expect.objectContaining({ id, is_favorite: 1 }));
  expect(rows.message_reactions).toHaveLength(3);
  expect(rows.conversation_participants).toContainEqual(expect.objectContaining({ user_id: other.id, is_pinned: 0 }));
  await killed.close();
});

it('keeps away whom the person blocks in a tunnel while their other device makes them a contact', async () => {
  const contacts = async () => (await other.ask('GET', '/api/contacts')).body.data as { id: string; contact_user_id: string }[];
  const [stranger] = await contacts();
  const contactUserId = stranger?.contact_user_id ?? '';
  await other.ask('DELETE', `/api/contacts/${stranger?.id}`);
  await agreed();
  await device().powerSync.disconnect();
  await other.ask('POST', '/api/contacts', { contact_user_id: contactUserId });
  await device().contacts.blockStranger({ ownerUserId: other.id, contactUserId, alias: 'Amina', avatarUrl: null });
  await connect();
  await agreed();
  expect(await contacts()).toContainEqual(expect.objectContaining({ contact_user_id: contactUserId, is_blocked: true }));
});

it('is connected as soon as it hears that another window syncs for this one', async () => {
  // Its own turn would come when that window closes.
  const served = {
    connect: () => new Promise(() => {}),
    waitForStatus: async (isRight: (status: object) => boolean) => expect(isRight({ connected: true })).toBe(true),
  };
  const start = performance.now();
  await new LocalPowerSyncConnector(served as unknown as CommonPowerSyncDatabase).connectToLocal();
  expect(performance.now() - start).toBeLessThan(2000);
});
