import { createConversation, getConversationMessages } from '@/api/requests/conversations-api';
import { triggerTokenRefresh } from '@/api/session/token-refresh';
import { clock, wait } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { Topic } from '@/realtime/line/topic-registry';
import { type RunningServer, startServer } from '../server/start';
import { type ChattingDevice, chattingDevice, restart } from './chatting-device';
import { dice } from './dice';

type Person = {
  name: string;
  device: ChattingDevice;
  /** done while the app runs */
  start: Promise<void>;
};
type Chat = { id: string; members: Person[]; texts: string[] };
type Row = { id: string; content: string; status: string; sender_id: string };

export type SoakFigures = {
  messages: number;
  seconds: number;
  /** pushes of messages, repeated ones included */
  pushes: number;
  accidents: Record<string, number>;
  /** what isn't as it must be */
  faults: string[];
};

/** An answer that is lost costs so long: five seconds each would make the run a long one. */
const ANSWER_MS = 500;
/** An accident happens each time that so many messages were written. */
const ACCIDENT_EVERY = 15;
/** so long nothing may arrive before what is missing counts as lost */
const PATIENCE_MS = 60_000;

/**
 * Four people write to each other and to their group while connections drop, answers get lost, tokens are renewed and apps are ended and
 * started again. At the end everybody must have every message once, all in the same order.
 */
export async function soak({ messages = 200, seed = 1, onProgress = (_arrived: number) => {} } = {}): Promise<SoakFigures> {
  const { chance, below, one } = dice(seed);
  const server = await startServer({ syncHeartbeatMs: 500 });
  settings.serverUrl = server.url;
  const pushes = countPushes();
  const people = await signInAll(server);
  const chats = await openChats(people);

  const begin = ({ device }: Person) => {
    device.goOnline();
    const own = chats.filter(({ members }) => members.some((member) => member.device === device));
    for (const { id } of own) if (chance(0.5)) device.openConversation(id);
  };
  const accidents: Record<string, (person: Person) => unknown> = {
    'connections dropped': ({ device }) => server.controls.dropSockets(device.userId),
    'answers lost': () => server.controls.loseReplies(),
    'apps restarted': (person) => {
      person.start = person.start.then(async () => {
        person.device = await restart(person.device);
        begin(person);
      });
    },
    'tunnels gone through': async ({ device }) => {
      device.goOffline();
      await wait(below(1000));
      device.goOnline();
    },
    'sync streams dropped': () => server.controls.dropSyncStreams(),
    'tokens renewed': ({ device }) => device.on(() => triggerTokenRefresh(true)),
  };
  const happened: Record<string, number> = {};
  let written = 0;

  async function write(person: Person) {
    const own = chats.filter(({ members }) => members.includes(person));
    while (written < messages) {
      const text = `${++written}`;
      if (written % ACCIDENT_EVERY === 0) {
        const name = one(Object.keys(accidents));
        happened[name] = (happened[name] ?? 0) + 1;
        accidents[name]?.(one(people));
      }
      await person.start;
      const chat = one(own);
      chat.texts.push(text);
      // A message that fails is found by its mark.
      const sent = person.device.say(chat.id, text).catch(() => {});
      // Now and then several are under way at once.
      if (chance(0.7)) await sent;
    }
  }

  const started = performance.now();
  people.forEach(begin);
  await Promise.all(people.map(write));
  await settle(people, chats, onProgress);
  const seconds = (performance.now() - started) / 1000;
  const faults = (await Promise.all(chats.map(faultsIn))).flat();

  for (const { device } of people) await device.close();
  await server.close();
  return { messages, seconds, pushes: pushes(), accidents: happened, faults };
}

/** Gives the function that ends the counting. */
function countPushes() {
  const { push } = Topic.prototype;
  let count = 0;
  Topic.prototype.push = function (event, payload) {
    if (event === 'new:local_message') count++;
    return push.call(this, event, payload, ANSWER_MS);
  };
  return () => {
    Topic.prototype.push = push;
    return count;
  };
}

const signInAll = (server: RunningServer): Promise<Person[]> =>
  Promise.all(
    [...server.people, { email: undefined, alias: 'a guest' }].map(async ({ email, alias: name }) => {
      return { name, device: await chattingDevice(server, email, `${name.replace(' ', '-')}-phone`), start: Promise.resolve() };
    }),
  );

/** One of all, and one of each two. */
async function openChats(people: Person[]): Promise<Chat[]> {
  const pairs = people.flatMap((person, n) => people.slice(n + 1).map((other) => [person, other]));
  return Promise.all(
    [people, ...pairs].map(async (members) => {
      const [first, ...others] = members as [Person, ...Person[]];
      const participants = others.map(({ device }) => device.userId);
      const type = others.length > 1 ? 'group' : 'direct';
      const { id } = await first.device.on(() => createConversation({ type, participants, name: type }));
      return { id, members, texts: [] };
    }),
  );
}

/** Waits until everything has arrived, or nothing more does. */
async function settle(people: Person[], chats: Chat[], onProgress: (arrived: number) => void) {
  const expected = chats.reduce((sum, { texts, members }) => sum + texts.length * members.length, 0);
  const count = ({ device }: Person) =>
    device.powerSync.get<{ arrived: number }>("SELECT count(*) AS arrived FROM messages WHERE status <> 'sending'");
  let arrived = 0;
  for (let last = clock.now(); arrived < expected && clock.now() - last < PATIENCE_MS; await wait(200)) {
    await Promise.all(people.map(({ start }) => start));
    const now = (await Promise.all(people.map(count))).reduce((sum, row) => sum + row.arrived, 0);
    if (now !== arrived) last = clock.now();
    arrived = now;
    onProgress(arrived / expected);
  }
}

const isSame = (a: unknown[], b: unknown[]) => JSON.stringify(a) === JSON.stringify(b);

async function faultsIn({ id, members, texts }: Chat): Promise<string[]> {
  const sql = 'SELECT id, content, status, sender_id FROM messages WHERE conversation_id = ? ORDER BY created_at, id';
  const where = `among ${members.map(({ name }) => name).join(', ')}`;
  const left = await idsOnServer(members[0] as Person, id);
  const faults: string[] = [];
  let order: string[] | undefined;
  for (const { name, device } of members) {
    const rows = await device.powerSync.getAll<Row>(sql, [id]);
    const read = rows.map(({ content }) => content);
    const missing = texts.filter((text) => !read.includes(text));
    if (missing.length) faults.push(`${name} lacks ${missing.length} of ${texts.length} messages ${where}: ${missing.slice(0, 5)} …`);
    if (read.length > new Set(read).size) faults.push(`${name} has messages ${where} twice`);
    order ??= read;
    if (!missing.length && !isSame(order, read)) faults.push(`${name} has the messages ${where} in another order`);

    const own = rows.filter(({ sender_id }) => sender_id === device.userId);
    const unsent = own.filter(({ status }) => status !== 'sent');
    if (unsent.length) faults.push(`${unsent.length} messages of ${name} ${where} are marked as ${unsent[0]?.status}`);
    // The server knows in which order they left.
    const ids = own.map((row) => row.id);
    const known = new Set(ids);
    if (
      !isSame(
        ids,
        left.filter((one) => known.has(one)),
      )
    )
      faults.push(`${name}'s messages ${where} left in another order`);
  }
  return faults;
}

async function idsOnServer({ device }: Person, conversationId: string): Promise<string[]> {
  const ids: string[] = [];
  for (let cursor: string | null | undefined; ; ) {
    const page = await device.on(() => getConversationMessages(conversationId, 200, cursor));
    ids.push(...page.messages.map(({ id }) => id));
    cursor = page.cursor;
    if (!page.hasMore) return ids.reverse();
  }
}
