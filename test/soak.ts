import { createConversation, getConversationMessages } from '@/api/requests/conversations-api';
import { triggerTokenRefresh } from '@/api/session/token-refresh';
import { Topic } from '@/line/topic-registry';
import { clock, wait } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import { type RunningServer, startServer } from '../server/start';
import { type ChattingDevice, chattingDevice, restart, startAfresh } from './chatting-device';
import { dice } from './dice';

/** A device of a person, and for each chat how many texts had been written there when it came: it must have all later ones. */
type Place = { device: ChattingDevice; since: Map<string, number> };
type Person = {
  name: string;
  email?: string;
  /** the device that the person writes on */
  device: ChattingDevice;
  places: Place[];
  /** done while the app runs */
  start: Promise<void>;
};
type Chat = { id: string; members: Person[]; texts: string[]; byAuthor: Map<Person, string[]> };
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
 * Four people write to each other and to their group while connections drop, answers get lost, tokens are renewed, apps are ended and
 * started again, and people sign in on further devices or afresh on the one they have. At the end every device must have every message of
 * its time once, all in the same order.
 */
export async function soak({ messages = 200, seed = 1, onProgress = (_left: number) => {} } = {}): Promise<SoakFigures> {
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
  const now = () => new Map(chats.map(({ id, texts }) => [id, texts.length]));
  const replace = (person: Person, former: ChattingDevice, device: ChattingDevice, since?: Map<string, number>) => {
    person.places = person.places.map((place) => (place.device === former ? { device, since: since ?? place.since } : place));
    person.device = device;
    begin(person);
  };
  const accidents: Record<string, (person: Person) => unknown> = {
    'connections dropped': ({ device }) => server.controls.dropSockets(device.userId),
    'answers lost': () => server.controls.loseReplies(),
    'apps restarted': (person) => {
      person.start = person.start.then(async () => {
        replace(person, person.device, await restart(person.device));
      });
    },
    'new devices': (person) => {
      if (!person.email) return;
      person.start = person.start.then(async () => {
        const device = await chattingDevice(server, person.email, `${person.name}-${person.places.length + 1}`);
        person.places.push({ device, since: now() });
        device.goOnline();
      });
    },
    'fresh starts': (person) => {
      if (!person.email) return;
      person.start = person.start.then(async () => {
        // What only this device has goes with it, so whoever signs out waits until the others have it.
        await readByAll(person, chats);
        const [former, since] = [person.device, now()];
        replace(person, former, await startAfresh(server, former), since);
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
        const kinds = Object.keys(accidents);
        const name = kinds[(written / ACCIDENT_EVERY) % kinds.length] as string;
        happened[name] = (happened[name] ?? 0) + 1;
        accidents[name]?.(one(people));
      }
      await person.start;
      const chat = one(own);
      chat.texts.push(text);
      chat.byAuthor.set(person, [...(chat.byAuthor.get(person) ?? []), text]);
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

  for (const { places } of people) for (const { device } of places) await device.close();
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
      const device = await chattingDevice(server, email, `${name.replace(' ', '-')}-phone`);
      return { name, email, device, places: [{ device, since: new Map() }], start: Promise.resolve() };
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
      return { id, members, texts: [], byAuthor: new Map() };
    }),
  );
}

const rowsOf = ({ device }: Place, { id }: Chat) =>
  device.powerSync.getAll<Row>('SELECT id, content, status, sender_id FROM messages WHERE conversation_id = ? ORDER BY created_at, id', [
    id,
  ]);

/** The texts of the device's time that it doesn't have, or hasn't sent yet. */
async function lacking(place: Place, chat: Chat): Promise<string[]> {
  const rows = await rowsOf(place, chat);
  const there = new Set(rows.filter(({ status }) => status !== 'sending').map(({ content }) => content));
  return chat.texts.slice(place.since.get(chat.id) ?? 0).filter((text) => !there.has(text));
}

/** Waits until nobody needs a device of the person's to have what they wrote. */
async function readByAll(person: Person, chats: Chat[]) {
  const isMissing = async (chat: Chat) => {
    const own = new Set(chat.byAuthor.get(person));
    // Whoever starts afresh at this moment has closed their database: their next one is looked at then.
    const look = (place: Place) => lacking(place, chat).catch(() => chat.texts);
    const lacked = await Promise.all(chat.members.flatMap(({ places }) => places.map(look)));
    return lacked.flat().some((text) => own.has(text));
  };
  const theirs = chats.filter(({ members }) => members.includes(person));
  for (let tries = 0; tries < 300 && (await Promise.all(theirs.map(isMissing))).includes(true); tries++) await wait(200);
}

/** Waits until everything has arrived, or nothing more does. */
async function settle(people: Person[], chats: Chat[], onProgress: (left: number) => void) {
  const all = () => chats.flatMap((chat) => chat.members.flatMap(({ places }) => places.map((place) => lacking(place, chat))));
  let left = Number.POSITIVE_INFINITY;
  for (let last = clock.now(); left > 0 && clock.now() - last < PATIENCE_MS; await wait(200)) {
    await Promise.all(people.map(({ start }) => start));
    const now = (await Promise.all(all())).flat().length;
    if (now !== left) last = clock.now();
    left = now;
    onProgress(left);
  }
}

const isSame = (a: unknown[], b: unknown[]) => JSON.stringify(a) === JSON.stringify(b);

async function faultsIn(chat: Chat): Promise<string[]> {
  const { id, members, texts } = chat;
  const where = `among ${members.map(({ name }) => name).join(', ')}`;
  // The server knows in which order they left.
  const left = await idsOnServer(members[0] as Person, id);
  const faults: string[] = [];
  for (const { places } of members)
    for (const place of places) {
      const { deviceId, userId } = place.device;
      const rows = await rowsOf(place, chat);
      const missing = await lacking(place, chat);
      if (missing.length) faults.push(`${deviceId} lacks ${missing.length} of ${texts.length} messages ${where}: ${missing.slice(0, 5)} …`);
      if (rows.length > new Set(rows.map(({ content }) => content)).size) faults.push(`${deviceId} has messages ${where} twice`);
      const ids = rows.map((row) => row.id);
      const known = new Set(ids);
      const inOrder = left.filter((one) => known.has(one));
      if (!isSame(ids, inOrder)) faults.push(`${deviceId} has the messages ${where} in another order`);
      const unsent = rows.filter(({ sender_id, status }) => sender_id === userId && status !== 'sent');
      if (unsent.length) faults.push(`${unsent.length} messages of ${deviceId} ${where} are marked as ${unsent[0]?.status}`);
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
