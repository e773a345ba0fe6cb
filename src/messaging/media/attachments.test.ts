/*
 * Runs the whole way of an attachment between two devices, `mara` and `jonas`, and a real server
 * that keeps its data in a temporary folder. `picked` or `photo` writes a file on Mara's phone,
 * `send` hands it to her message service, `find` waits until a device's store shows the message,
 * and an `Attachments` made on that device then locates or downloads its files. Server, devices
 * and chat are made once and shared, so messages pile up and each test looks up its own by the
 * text. The tests need their order: the first counts the files of a fresh server, and the last
 * quotes a message sent by an earlier one.
 */
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { apiClient, RequestError } from '@/api/requests/api-client';
import { createConversation } from '@/api/requests/conversations-api';
import type { ChatMessage } from '@/chat/chat-message';
import { attachmentKeys } from '@/chat/encrypted-attachment';
import type { MessageMedia } from '@/data/schema/messages';
import { OwnDevice } from '@/device/own-device';
import { wait } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { newId } from '@/platform/basics/ids';
import { settings } from '@/platform/basics/settings';
import { pathOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { MediaPathsService } from '@/platform/media/media-paths-service';
import { network } from '@/platform/network/network.node';
import { type RunningServer, startServer } from '../../../server/start';
import { goOnline, request, signIn, soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice } from '../../../test/chatting-device';
import { newMessage } from '../outgoing/message-input';
import { createMessageService } from '../outgoing/message-service';
import { SendFailure } from '../outgoing/send-failure';
import { unstored } from '../outgoing/unstored';
import { Attachments } from './attachments';
import { hasThumbnail } from './pdf-thumbnail';
import { removeForgottenFiles, removeOldWorkingFiles } from './working-files';

let server: RunningServer;
let mara: ChattingDevice;
let jonas: ChattingDevice;
/**
 * The id of the direct conversation between the two, set once in `beforeAll`. `messages[chat]` is
 * its list in either store, with the newest message first.
 */
let chat: string;
/** all that the server keeps */
let folder: string;

beforeEach(() => {
  vi.restoreAllMocks();
  // The spies on the console come after the restoring, which would otherwise take them away again.
  // The restoring also ends what the test before has done to `fetch`, `apiClient` or `fileSystem`,
  // so a test may leave its spies in place.
  for (const level of ['warn', 'error', 'info', 'log'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'mivra-server-'));
  server = await startServer({ syncHeartbeatMs: 100, file: join(folder, 'server.db') });
  // The port is known only once the server runs, and the devices are made after this, when the
  // addresses are set. Both devices read the same `settings`, and the tests recognise requests for
  // files by `mediaUrl` and uploads by `graphqlUrl`.
  Object.assign(settings, { serverUrl: server.url, graphqlUrl: `${server.url}/graphql`, mediaUrl: `${server.url}/media` });
  mara = await chattingDevice(server, 'mara@mivra.example', 'mara-phone');
  jonas = await chattingDevice(server, 'jonas@mivra.example', 'jonas-phone');
  mara.goOnline();
  jonas.goOnline();
  const people = { type: 'direct', participants: [jonas.userId] };
  chat = (await request(server, 'POST', '/api/conversations', people, mara.store.getState().userToken)).body.id;
  // The conversation is made by a bare request to the server, so both devices, Mara's too, learn
  // of it only some time later. Each has to know it before it can be opened.
  for (const device of [mara, jonas]) {
    await soon(async () => expect(await device.device.conversations.getConversation(chat)).toBeDefined());
    device.openConversation(chat);
  }
});
afterAll(async () => {
  // Devices first, then the server they talk to, and the folder last, because the server's
  // database lies in it.
  await mara.close();
  await jonas.close();
  await server.close();
  rmSync(folder, { recursive: true });
});

/**
 * The phrase has 23 characters of one byte each, so repeating it `length` times is always enough
 * to cut from: `words(900)` makes 20,700 bytes and keeps 900, and `words(0)` is empty. The first
 * test searches the server's files for a piece of this phrase.
 */
const words = (length: number) => new TextEncoder().encode('the secret of the lake '.repeat(length)).slice(0, length);

/** A file as the picker hands it over, on Mara's phone. */
const picked = (name: string, content: Uint8Array<ArrayBuffer>, type = 'application/pdf') =>
  mara.on(async () => {
    // The name on disk is a new id without an ending. The name a person sees travels only in
    // `name`, so two picked files may both be called `1.pdf` without one overwriting the other.
    const path = `${fileSystem.folders.library}/media/sent/files/${newId()}`;
    const file = await fileSystem.create(path);
    await file.write(content);
    await file.close();
    return { id: newId(), name, type, size: content.length, url: `file://${path}`, status: 'pending' as const, metadata: {} };
  });
/** The beginning of a PNG, which is all that Node looks at. */
async function photo(name: string) {
  // The content is 24 bytes long, and the test of the film compares the size of a stored preview
  // with that number. Whoever changes the bytes here has to change it there.
  const item = await picked(
    name,
    Uint8Array.from([0x89, 80, 78, 71, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 4, 0, 0, 0, 3, 0]),
    'image/png',
  );
  return { ...item, metadata: { isProcessed: false, originalUri: item.url } };
}
/**
 * Resolves to the outcome of the sending, which tests compare with 'sent' or 'waiting', and
 * rejects if an upload is refused. Tests that want to see a message on its way keep the promise
 * and await it later.
 */
const send = (content: string, media: Awaited<ReturnType<typeof picked>>[]) =>
  mara.on(() => mara.service.sendMessage({ conversationId: chat, content, type: 'media', media }));
/**
 * A message without attachments fails the expectation just like one that isn't there, so `soon`
 * tries again, and the cast to a list with at least one item holds. What comes back is the message
 * as it was at that moment: to see a later `url` or `status`, call `find` again.
 */
const find = ({ store }: ChattingDevice, content: string) =>
  soon(() => {
    const message = store.getState().messages[chat]?.find((shown) => shown.content === content);
    expect(message?.media?.length).toBeGreaterThan(0);
    return message as ChatMessage & { media: [MessageMedia, ...MessageMedia[]] };
  });
const read = async (path: string) => readFileSync(pathOfFile(path));

test('what Mara sends arrives whole, and neither the server nor the message on its way tells what it is', async () => {
  const files = [await picked('treasure.pdf', words(200_000)), await picked('empty.txt', words(0), 'text/plain')];
  await send('two files', files);
  const message = await find(jonas, 'two files');
  // The sender's own address of the file doesn't travel with the message. `url` is empty until
  // this device has a copy, and a few lines on the store has the address in Jonas's documents
  // folder.
  expect(message.media.map(({ name, size, url }) => [name, size, url])).toEqual([
    ['treasure.pdf', 200_000, ''],
    ['empty.txt', 0, ''],
  ]);

  // Each `Attachments` has a `known` state of its own. A new one therefore knows nothing yet, as
  // after a start of the app, while the files and messages of the device are still there; other
  // tests use this for a restart or a second tab.
  const attachments = jonas.on(() => new Attachments(jonas.device));
  for (const [at, item] of message.media.entries()) {
    await jonas.on(() => attachments.locate(message, item));
    expect(attachments.known.getState().files[item.id]?.availability).toBe('server');
    const address = await jonas.on(() => attachments.downloadMedia(message, item));
    expect((await read(address ?? '')).equals(await read(files[at]?.url ?? ''))).toBe(true);
  }
  expect((await find(jonas, 'two files')).media[0].url).toMatch(/^file:.*\/documents\/DOC-/);

  const stored = readdirSync(server.filesFolder).map((name) => readFileSync(join(server.filesFolder, name)));
  // Each file lies on the server 16 bytes longer than its content: 200,000 becomes 200,016, and
  // the empty one still takes 16. `sort` without a comparison orders numbers as text, which gives
  // the same order here. There are exactly two files only because no test has uploaded anything
  // before.
  expect(stored.map(({ length }) => length).sort()).toEqual([16, 200_016]);
  const kept = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  // The loop below would pass on an empty list too, so it is first made certain that there is more
  // to search than the two uploads. 'treasure' stands for the file's name, 'of the lake' for its
  // content.
  expect(kept.length).toBeGreaterThan(2);
  for (const { parentPath, name } of kept)
    for (const word of ['of the lake', 'treasure']) expect(readFileSync(join(parentPath, name)).includes(word)).toBe(false);
});

test('"Download" fetches all of a message, also what was never on the screen, and goes on by itself where the line broke', async () => {
  const names = ['1.pdf', '2.pdf', '3.pdf', '4.pdf', '5.pdf', '6.pdf'];
  await send('six files', await Promise.all(names.map((name) => picked(name, words(300_000)))));
  const message = await find(jonas, 'six files');
  const attachments = jonas.on(() => new Attachments(jonas.device));
  // Only the first of the six is located, as if the others had never come into sight.
  // `downloadAllMedia` has to manage without anything being known of them.
  await jonas.on(() => attachments.locate(message, message.media[0]));
  const fetching = globalThis.fetch;
  let cuts = 0;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, options) => {
    const answer = await fetching(address, options);
    // `cuts++` stands last, so it counts only requests that fetch a file: neither HEAD nor other
    // addresses get that far. The first two see 0 and 1 and pass, the third sees 2 and is broken,
    // and later ones pass again.
    if (options?.method === 'HEAD' || !String(address).startsWith(settings.mediaUrl) || cuts++ !== 2) return answer;
    const { body } = answer;
    const cut = new TransformStream({
      transform(piece, to) {
        to.enqueue(piece);
        to.error(new TypeError('network error'));
      },
    });
    // The device goes offline with the broken answer and is back after 50 ms. Nobody calls
    // `downloadAllMedia` a second time, so the one call has to notice the return of the line and
    // go on.
    jonas.on(() => network.goes('offline'));
    setTimeout(() => jonas.on(() => network.goes('online')), 50);
    return new Response(body?.pipeThrough(cut));
  });
  await jonas.on(() => attachments.downloadAllMedia(message, message.media));
  expect(message.media.map(({ id }) => attachments.known.getState().files[id]?.availability)).toEqual(names.map(() => 'available'));
  // Six files and one repetition make 7. A higher number would mean that files already here were
  // fetched again because of the one that broke.
  expect(cuts).toBe(names.length + 1);
});

test('what is to come by itself comes whole, though each of its sounds asks for its own', async () => {
  await send('a photo and two songs', [
    await photo('p.png'),
    await picked('1.mp3', words(900), 'audio/mpeg'),
    await picked('2.mp3', words(900), 'audio/mpeg'),
  ]);
  const message = await find(jonas, 'a photo and two songs');
  const attachments = jonas.on(() => new Attachments(jonas.device));
  // Three calls at the same time, each with a list of one item of the same message. None may push
  // out another, and in the end `downloads` is empty, so nothing is left marked as still on its
  // way.
  await jonas.on(() => Promise.all(message.media.map((item) => attachments.downloadOnce(message, [item]))));
  expect(message.media.map(({ id }) => attachments.known.getState().files[id]?.availability)).toEqual(Array(3).fill('available'));
  expect(attachments.known.getState().downloads).toEqual({});
});

test('what was being downloaded when the app was closed goes on when its message is seen again', async () => {
  await send('two files, later', [await picked('1.pdf', words(1000)), await picked('2.pdf', words(1000))]);
  const message = await find(jonas, 'two files, later');
  const fetching = globalThis.fetch;
  // HEAD is answered, but a file that is asked for never comes, so the download stays under way
  // for as long as the test needs it to.
  const stuck = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation((address, options) => (options?.method === 'HEAD' ? fetching(address, options) : new Promise(() => {})));
  // This one plays the app that gets closed. Its download never ends, which is why its promise
  // isn't awaited. The wait for the first request proves that the download has really begun before
  // the real `fetch` is put back for the next start.
  const closed = jonas.on(() => new Attachments(jonas.device));
  void jonas.on(() => closed.downloadAllMedia(message, message.media));
  await vi.waitFor(() => expect(stuck.mock.calls.some(([, options]) => options?.method !== 'HEAD')).toBe(true));
  stuck.mockRestore();

  const attachments = jonas.on(() => new Attachments(jonas.device));
  // Only the first file is located, yet both arrive. So what was under way is kept on the device,
  // outside the first `Attachments`, and for the message as a whole.
  await jonas.on(() => attachments.locate(message, message.media[0]));
  const places = () => message.media.map(({ id }) => attachments.known.getState().files[id]?.availability);
  await vi.waitFor(() => expect(places()).toEqual(['available', 'available']));
});

test('what the server refuses is missing from then on, and an own photo is shown from where it lies once it has left', async () => {
  await send('gone meanwhile', [await picked('1.mp3', words(900), 'audio/mpeg')]);
  const message = await find(jonas, 'gone meanwhile');
  const attachments = jonas.on(() => new Attachments(jonas.device));
  await jonas.on(() => attachments.locate(message, message.media[0]));
  const fetching = globalThis.fetch;
  // HEAD still goes through, so the server goes on saying that it has the file. It is the 404 on
  // the download itself that turns 'server' into 'missing'.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, options) =>
    options?.method !== 'HEAD' && String(address).startsWith(settings.mediaUrl)
      ? new Response('', { status: 404 })
      : fetching(address, options),
  );
  await jonas.on(() => attachments.downloadAllMedia(message, message.media));
  expect(attachments.known.getState().files[message.media[0].id]?.availability).toBe('missing');
  vi.restoreAllMocks();

  const chosen = await photo('large.png');
  const own = mara.on(() => new Attachments(mara.device));
  const places = [];
  // Not awaited, because the first round of the loop wants the message while its photo is still on
  // the way up. The second round waits for 'uploaded'. In both the address shown must equal the
  // message's `url`, and the last expectation shows that this `url` has changed in between.
  void send('a large photo', [chosen]);
  for (const status of ['pending', 'uploaded']) {
    const sent = await soon(async () => {
      const shown = await find(mara, 'a large photo');
      if (status === 'uploaded') expect(shown.media[0].status).toBe(status);
      return shown;
    });
    await mara.on(() => own.locate(sent, sent.media[0]));
    places.push([own.known.getState().files[sent.media[0].id]?.address, sent.media[0].url]);
  }
  expect(places.map(([address]) => address)).toEqual(places.map(([, url]) => url));
  expect(places[0]?.[0]).not.toBe(places[1]?.[0]);
});

test('whoever saves a GIF gets it from the service that has it, and everybody goes on seeing it there', async () => {
  // Answers every request with the same six bytes. Port 0 lets the system choose a free one, so
  // the address can be read only after 'listening'.
  const service = createServer((_, answer) => answer.end('GIF89a')).listen(0, '127.0.0.1');
  await once(service, 'listening');
  const gifUrl = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  Object.assign(settings, { gifUrl });
  const gif = { id: newId(), name: 'wave.gif', type: 'image/gif', size: 0, url: `${gifUrl}/wave.gif`, metadata: { isGif: true } };
  // The GIF goes out as 'uploaded' with the address of the service, so there is no file of Mara's
  // to send up. Jonas gets this very address as `url` and keeps it even after saving.
  await mara.on(() =>
    mara.service.sendMessage({ conversationId: chat, content: 'wave', type: 'media', media: [{ ...gif, status: 'uploaded' }] }),
  );
  const message = await find(jonas, 'wave');
  const attachments = jonas.on(() => new Attachments(jonas.device));
  await jonas.on(() => attachments.locate(message, message.media[0]));
  const address = await jonas.on(() => attachments.downloadMedia(message, message.media[0]));
  expect(String(await read(address ?? ''))).toBe('GIF89a');
  service.close();
  // With the service closed a second download brings nothing, so it does ask there again and
  // doesn't hand out the first copy. The state keeps 'available' without an address, since the
  // message goes on showing the remote one.
  expect(await jonas.on(() => attachments.downloadMedia(message, message.media[0]))).toBeUndefined();
  expect(attachments.known.getState().files[message.media[0].id]).toEqual({ availability: 'available' });
  expect((await find(jonas, 'wave')).media[0].url).toBe(gif.url);
  // The next test expects Jonas's temporary folder to be empty, so whatever the saving has left
  // there has to go.
  await jonas.on(() => fileSystem.remove(fileSystem.folders.temporary));
});

test('a changed byte is refused and leaves nothing, and another try may bring the file', async () => {
  await send('damaged', [await picked('a.pdf', words(1000))]);
  const message = await find(jonas, 'damaged');
  const item = message.media[0];
  // The server's file stays whole; only the digest it is compared with is another one. The item is
  // copied at each level, because the second try needs the original metadata unchanged.
  const e2eeAttachment = { ...(item.metadata?.e2eeAttachment as object), digest: 'x'.repeat(44) };
  const attachments = jonas.on(() => new Attachments(jonas.device));
  const damaged = { ...item, metadata: { ...item.metadata, e2eeAttachment } };
  await jonas.on(() => attachments.downloadAllMedia(message, [damaged]));
  // A file that doesn't match its digest counts as still on the server, not as missing, and so it
  // can be asked for again. `isDamaged` tells the two cases apart from a file nobody has tried
  // yet.
  expect(attachments.known.getState().files[item.id]).toMatchObject({ availability: 'server', isDamaged: true });
  expect(await jonas.on(() => fileSystem.list(fileSystem.folders.temporary))).toEqual([]);
  await jonas.on(() => attachments.downloadAllMedia(message, [item]));
  expect(attachments.known.getState().files[item.id]?.availability).toBe('available');
});

test('what the app was working on when it was closed is gone a day later, and nothing else', async () => {
  // `newId(time)` makes an id for a given time: one 25 hours back, just over a day, and one for
  // now. All the files are created on disk at this moment, so the age has to come from the id in
  // the name. A name without such an id is left alone, however old it may be.
  const names = [Date.now() - 25 * 3600 * 1000, Date.now()].map((time) => `enc-${newId(time)}-report.pdf`);
  const left = await mara.on(async () => {
    const { temporary } = fileSystem.folders;
    for (const name of [...names, 'signal-keys-1.enc']) await (await fileSystem.create(`${temporary}/${name}`)).close();
    await removeOldWorkingFiles();
    return fileSystem.list(temporary);
  });
  expect(left.map(({ name }) => name).sort()).toEqual([names[1], 'signal-keys-1.enc']);
});

test('what was chosen and never sent goes at the next start; what a message shows or is still to show stays', async () => {
  const sent = await picked('kept.pdf', words(10));
  await send('kept', [sent]);
  const unsent = await picked('unsent.pdf', words(10));
  const waiting = await picked('waiting.pdf', words(10));
  const [moved, poster] = [await picked('moved.pdf', words(10)), await picked('poster.pdf', words(10))];
  // Has the same last name as the file that is kept, but lies in the thumbnails folder, and no
  // message refers to it. It has to go, so a match of names alone doesn't keep a file.
  const namesake = { url: sent.url.replace('/files/', '/thumbnails/') };
  await mara.on(async () => (await fileSystem.create(pathOfFile(namesake.url))).close());
  // These rows are the only trace of `moved` and `poster`. The first is found although its address
  // begins with another folder, the second although it stands as a bare path in the metadata under
  // a key that the app doesn't know.
  const rows = [
    // One attachment that SQLite can't read keeps nobody else's files.
    [newId(), '', `${'{"a":'.repeat(1500)}1${'}'.repeat(1500)}`],
    // iOS gives the app another folder with each update.
    [newId(), moved.url.replace('file://', 'file:///var/an-earlier-folder'), null],
    [newId(), '', JSON.stringify({ aKeyOfTomorrow: pathOfFile(poster.url) })],
  ];
  await mara.powerSync.executeBatch(
    `INSERT INTO message_media (id, url, metadata, message_id, conversation_id, name, type, size, created_at) VALUES (?, ?, ?, 'odd', 'odd', 'a', 'image/png', 1, '')`,
    rows,
  );
  await mara.on(async () => {
    // This message is in memory only and in no table, yet its file has to outlast the cleaning. It
    // is dropped afterwards so that no later test comes upon it.
    unstored.keep(newMessage({ conversationId: chat, type: 'media', media: [waiting] }, mara.device));
    await removeForgottenFiles(mara.device);
    for (const { id } of unstored.of(mara.device)) unstored.drop(id);
  });
  const sizes = [sent, unsent, waiting, moved, poster, namesake].map(({ url }) => mara.on(() => fileSystem.sizeOf(pathOfFile(url))));
  // In the order of the list above: only `unsent` and `namesake` are gone, and the four others
  // still have their 10 bytes.
  expect(await Promise.all(sizes)).toEqual([10, undefined, 10, 10, 10, undefined]);
});

test('what Jonas forwards without having opened it goes out anew, under a key of its own, and before his words about it', async () => {
  // Another app has shared it on a phone, where it keeps moving.
  const moving = await photo('moving.gif');
  const metadata = { ...moving.metadata, isProcessed: true };
  await send('for Jonas', [await picked('map.pdf', words(5000)), { ...moving, type: 'image/gif', metadata }]);
  const source = await find(jonas, 'for Jonas');
  jonas.store.getState().setComposerForwardContext(chat, { type: 'media', content: 'and back', media: source.media, forwardCount: 1 });
  // The id is chosen before sending, because the words have to name in `follows` a message that is
  // only just being sent.
  const id = newId();
  const sending = jonas.on(() =>
    Promise.all([
      jonas.service.sendMessage({ id, conversationId: chat, type: 'media', metadata: { composerKey: chat, isForward: true } }),
      jonas.service.sendMessage({ conversationId: chat, type: 'text', content: 'his words', follows: id }),
    ]),
  );
  const attachments = jonas.on(() => new Attachments(jonas.device));
  const look = async () => {
    const message = await find(jonas, 'and back');
    await jonas.on(() => attachments.locate(message, message.media[0]));
    return attachments.known.getState().files[message.media[0].id]?.availability;
  };
  // It is on his screen before its file is on his phone.
  expect(await look()).toBeUndefined();
  expect(await sending).toEqual(['sent', 'sent']);
  expect(await look()).toBe('available');
  const back = await find(mara, 'and back');
  const comment = await soon(() => {
    const found = mara.store.getState().messages[chat]?.find(({ content }) => content === 'his words');
    expect(found).toMatchObject({ metadata: {} });
    return found;
  });
  // The times are compared as text. If the words had not arrived, the empty string would be
  // smaller than any time and the expectation would fail.
  expect(back.createdAt < (comment?.createdAt ?? '')).toBe(true);
  const address = await mara.on(() => new Attachments(mara.device).downloadMedia(back, back.media[0]));
  expect((await read(address ?? '')).equals(Buffer.from(words(5000)))).toBe(true);
  // The content is the same byte for byte, but it was encrypted again on the way back. A forwarded
  // file doesn't share its key with the message it came from.
  expect(attachmentKeys(back.media[0])?.key).not.toBe(attachmentKeys(source.media[0])?.key);
  expect(back.media[1]).toMatchObject({ name: 'moving.gif', type: 'image/gif' });
});

test('who signs in anew, without files, has their own ones back from the server; what never got there is missing', async () => {
  const files = [await photo('own.png'), await picked('own.pdf', words(3000))] as const;
  await send('from Mara herself', [...files]);
  // Waits for both uploads to be confirmed, since the folder is removed next and from then on the
  // server's copies are the only ones.
  const message = await soon(async () => {
    const sent = await find(mara, 'from Mara herself');
    expect(sent.media.map(({ status }) => status)).toEqual(['uploaded', 'uploaded']);
    return sent;
  });
  await mara.on(() => fileSystem.remove(`${fileSystem.folders.library}/media`));
  const attachments = mara.on(() => new Attachments(mara.device));
  const state = (id = '') => attachments.known.getState().files[id];
  for (const item of message.media) await mara.on(() => attachments.locate(message, item));
  expect(message.media.map(({ id }) => state(id)?.availability)).toEqual(['server', 'server']);
  await soon(() => expect(state(message.media[0].id)?.preview).toBeTruthy());
  await mara.on(() => attachments.downloadAllMedia(message, message.media));
  expect((await read(state(message.media[1]?.id)?.address ?? '')).equals(Buffer.from(words(3000)))).toBe(true);

  // This copy has a new id and metadata with nothing but the place of the original, which was
  // removed above. There is no file here and nothing to ask the server for, so it is 'missing' and
  // not 'server'.
  const unsent = { ...message.media[0], id: newId(), metadata: { originalUri: message.media[0].url ?? undefined } };
  await mara.on(() => attachments.locate(message, unsent));
  expect(state(unsent.id)?.availability).toBe('missing');
});

test('of three uploads one is refused; the next try sends only that one, and nothing waits for it', async () => {
  const files = await Promise.all(['1.pdf', '2.pdf', '3.pdf'].map((name) => picked(name, words(900))));
  const uploads = () => readdirSync(server.filesFolder).length;
  const before = uploads();
  server.controls.refuseChanges(400, { path: '/graphql' });
  await expect(send('three', files)).rejects.toThrow('Failed to upload 1 media file(s).');
  // One is refused, but the two others are stored all the same. After the second try there are
  // three more files than before, not five, so those two weren't sent again.
  expect(uploads()).toBe(before + 2);
  await mara.say(chat, 'a text meanwhile');
  await soon(() => expect(jonas.store.getState().messages[chat]?.some(({ content }) => content === 'a text meanwhile')).toBe(true));
  await mara.on(async () => mara.service.retryMessage(await find(mara, 'three')));
  expect((await find(jonas, 'three')).media).toHaveLength(3);
  expect(uploads()).toBe(before + 3);
});

test('words that follow a photo arrive after it, also out of a tunnel, and nobody waits for a large video', async () => {
  const post = apiClient.post.bind(apiClient) as (...given: unknown[]) => Promise<never>;
  let line = wait(500);
  vi.spyOn(apiClient, 'post').mockImplementation(async (...given) => {
    // `line` is read when an upload begins. Giving it a new promise later affects the uploads that
    // come after, while one already waiting keeps the promise it has. Only uploads are held up;
    // words pass at once and would overtake a photo if the service didn't make them wait.
    if (given[0] === settings.graphqlUrl) await line;
    return post(...given);
  });
  // Reads from Jonas's store, where the newest comes first. An expected list such as 'both this
  // morning', 'the boat', 'the lake' therefore means that the lake was sent first and the words
  // last.
  const order = (...texts: string[]) =>
    jonas.store
      .getState()
      .messages[chat]?.map(({ content }) => content ?? '')
      .filter((content) => texts.includes(content));

  const photos = [send('the lake', [await picked('lake.pdf', words(900))]), send('the boat', [await picked('boat.pdf', words(900))])];
  await wait(100);
  const outcomes = await Promise.all([...photos, mara.say(chat, 'both this morning')]);
  expect(outcomes).toEqual(['sent', 'sent', 'sent']);
  await soon(() => expect(order('the lake', 'the boat', 'both this morning')).toEqual(['both this morning', 'the boat', 'the lake']));

  // The words are written in another tab.
  line = wait(500);
  const { instance, userId, deviceId, store, socket, groups } = mara.device;
  // The second tab has the same store, socket and database but a message service of its own. It
  // can't know from its own memory that the first tab is uploading something; it has to find that
  // out from what the two share.
  const tab = mara.on(() => createMessageService(new OwnDevice(instance, userId, deviceId, store, socket, groups)));
  const fish = send('a fish', [await picked('fish.pdf', words(900))]);
  await soon(async () => expect((await find(mara, 'a fish')).media[0].status).toBe('pending'));
  const said = mara.on(() => tab.sendMessage({ conversationId: chat, type: 'text', content: 'as long as my arm' }));
  expect(await Promise.all([fish, said])).toEqual(['sent', 'sent']);
  await soon(() => expect(order('a fish', 'as long as my arm')).toEqual(['as long as my arm', 'a fish']));

  // That tab looks after the upload just when it reads whose turn it is.
  line = wait(800);
  const eel = send('an eel', [await picked('eel.pdf', words(900))]);
  await soon(async () => expect((await find(mara, 'an eel')).media[0].status).toBe('pending'));
  const { powerSync } = instance;
  const getAll = powerSync.getAll.bind(powerSync);
  const reading = vi.spyOn(powerSync, 'getAll').mockImplementation(async (sql, given) => {
    const rows = await getAll(sql, given);
    if (!rows.some((row) => (row as { content?: string }).content === 'twice as long')) return rows as never;
    // Restored first, because `retryPendingMessages` may read through `getAll` too and would
    // otherwise end up in here again. The rows are handed back only after the tab has looked after
    // its messages, so it decides on a state that may have changed meanwhile. The race with 100 ms
    // keeps this read from hanging on an upload that is held up.
    reading.mockRestore();
    await mara.on(() => Promise.race([tab.retryPendingMessages(), wait(100)]));
    return rows as never;
  });
  const added = mara.on(() => tab.sendMessage({ conversationId: chat, type: 'text', content: 'twice as long' }));
  expect(await Promise.all([eel, added])).toEqual(['sent', 'sent']);
  await soon(() => expect(order('an eel', 'twice as long')).toEqual(['twice as long', 'an eel']));

  mara.goOffline();
  expect(await send('a bat', [await picked('bat.pdf', words(900))])).toBe('waiting');
  expect(await mara.say(chat, 'it sleeps')).toBe('waiting');
  line = wait(500);
  mara.goOnline();
  await soon(() => expect(order('a bat', 'it sleeps')).toEqual(['it sleeps', 'a bat']));

  let arrive = () => {};
  line = new Promise((done) => {
    arrive = done;
  });
  // The content has 900 bytes, but the message claims 90 MB. The size it states is enough for the
  // words to go ahead, so they are 'sent' while the upload is still held up, and Jonas has them
  // before the video.
  const video = send('the whole trip', [{ ...(await picked('trip.pdf', words(900))), size: 90_000_000 }]);
  await wait(100);
  expect(await mara.say(chat, 'a video will follow')).toBe('sent');
  arrive();
  expect(await video).toBe('sent');
  await soon(() => expect(order('the whole trip', 'a video will follow')).toEqual(['the whole trip', 'a video will follow']));

  // The line breaks again and again, and each time the upload begins anew.
  let breakLine = () => {};
  line = new Promise((_, fail) => {
    breakLine = () => fail(new RequestError('The line broke.'));
  });
  // On a busy machine the upload may not have begun by then.
  line.catch(() => {});
  const film = send('too much for this line', [await picked('film.pdf', words(900))]);
  await wait(100);
  breakLine();
  expect(await film).toBe('waiting');
  // The second try hangs as well, but this time without an error. The words must leave within 4
  // seconds although the film before them has neither arrived nor failed.
  line = new Promise((done) => {
    arrive = done;
  });
  void mara.on(() => mara.service.retryPendingMessages());
  await wait(100);
  const begin = Date.now();
  expect(await mara.say(chat, 'I am on the train')).toBe('sent');
  expect(Date.now() - begin).toBeLessThan(4000);
  arrive();
  // The film is let through and has to arrive, also because the last test quotes this message and
  // takes a key from it.
  await find(jonas, 'too much for this line');
});

test('a file that is taken back while it goes up goes no further, and no words wait for it', async () => {
  const { send: pass } = apiClient;
  let calledOff = 0;
  // An upload gets no answer at all and ends only when its signal is aborted. The counter goes up
  // inside the error's text, so it counts how many uploads were called off. Everything else goes
  // through.
  vi.spyOn(apiClient, 'send').mockImplementation((request) =>
    request.url === settings.graphqlUrl
      ? new Promise((_, fail) => request.signal?.addEventListener('abort', () => fail(new Error(`Called off: ${++calledOff}`))))
      : pass(request),
  );
  const sending = send('the wrong file', [await picked('taxes.pdf', words(900))]);
  const { id } = await find(mara, 'the wrong file');
  await wait(200);
  const said = mara.say(chat, 'please wait for it');
  const begin = Date.now();
  await mara.on(() => mara.service.deleteMessage(id, true));
  // The list is evaluated from left to right, so `calledOff` is read only after both sendings have
  // ended. The words go out, the withdrawn file ends as 'waiting' without an error, and exactly
  // one upload was broken off.
  expect([await said, await sending, calledOff]).toEqual(['sent', 'waiting', 1]);
  expect(Date.now() - begin).toBeLessThan(4000);
  await soon(() => expect(jonas.store.getState().messages[chat]?.[0]?.content).toBe('please wait for it'));

  // Its files may go while one of them is being read.
  const failed = vi.fn();
  const stop = events.on('messageFailed', failed);
  // The message is deleted while its file is being sent, and only then does the sending fail. As
  // the message is gone by that time, the failure must not be reported: the outcome is 'waiting'
  // and no 'messageFailed' is raised.
  vi.spyOn(apiClient, 'post').mockImplementation(async () => {
    await mara.on(async () => mara.service.deleteMessage((await find(mara, 'wrong again')).id, true));
    throw new SendFailure('File not found');
  });
  expect(await send('wrong again', [await picked('taxes.pdf', words(900))])).toBe('waiting');
  expect(failed).not.toHaveBeenCalled();
  stop();
});

test('a photo whose line breaks during its preview waits for it, and goes up once', async () => {
  const post = apiClient.post.bind(apiClient) as (...given: unknown[]) => Promise<never>;
  let uploads = 0;
  // The second upload, the one for the preview, fails as if the line had broken. Three attempts
  // and two new files on the server show that only the preview was tried again and the photo
  // itself wasn't.
  vi.spyOn(apiClient, 'post').mockImplementation((...given) =>
    given[0] === settings.graphqlUrl && ++uploads === 2 ? Promise.reject(new RequestError('The line broke.')) : post(...given),
  );
  const before = readdirSync(server.filesFolder).length;
  await send('from the train', [await photo('train.png')]);
  expect(attachmentKeys((await find(jonas, 'from the train')).media[0])?.thumbnail).toBeDefined();
  expect([uploads, readdirSync(server.filesFolder).length]).toEqual([3, before + 2]);
});

test('a picture has a preview before it is downloaded, and however often it comes into sight, each file is fetched once', async () => {
  await send('a photo', [await photo('lake.png')]);
  const message = await find(jonas, 'a photo');
  const item = message.media[0];
  const asked = vi.spyOn(globalThis, 'fetch');
  const attachments = jonas.on(() => new Attachments(jonas.device));
  const state = () => attachments.known.getState().files[item.id];
  const requests = () =>
    asked.mock.calls.flatMap(([address, options]) => (String(address).startsWith(settings.mediaUrl) ? (options?.method ?? 'GET') : []));

  // In a tunnel nobody can say that it is missing.
  network.goes('offline');
  // Only the first request fails, later ones reach the server. Both calls of `locate` run at the
  // same time and share that one request; otherwise the second would already have had an answer.
  asked.mockRejectedValueOnce(new TypeError('fetch failed'));
  await jonas.on(() => Promise.all([attachments.locate(message, item), attachments.locate(message, item)]));
  expect(state()).toEqual({ availability: 'server' });
  jonas.on(() => network.goes('online'));
  await soon(() => expect(state()?.preview).toBeDefined());
  for (let time = 0; time < 3; time++) await jonas.on(() => attachments.locate(message, item));
  // The failed question, the same one again once the line is back, and the preview. The three
  // further calls of `locate` add nothing, and below, two downloads at once add one request, which
  // makes 4. The preview then goes, because the picture itself can be shown.
  expect(requests()).toEqual(['HEAD', 'HEAD', 'GET']);

  await jonas.on(() => Promise.all([attachments.downloadMedia(message, item), attachments.downloadMedia(message, item)]));
  expect(requests()).toHaveLength(4);
  expect(state()).toMatchObject({ availability: 'available', preview: undefined });
});

test('what one tab has downloaded is there in the others too, and a press finds it', async () => {
  await send('for every tab', [await picked('1.mp3', words(900), 'audio/mpeg'), await picked('2.mp3', words(900), 'audio/mpeg')]);
  const before = await find(jonas, 'for every tab');
  const [first, second] = jonas.on(() => [new Attachments(jonas.device), new Attachments(jonas.device)]);
  for (const tab of [first, second]) await jonas.on(() => tab.checkAllMediaAvailability(before, before.media));
  await jonas.on(() => first.downloadAllMedia(before, before.media));
  const after = await find(jonas, 'for every tab');
  // Looks at what the second tab knows. After the first tab has downloaded both, a press on one
  // item brings its address into the second tab, but the other item stays unknown there until
  // `checkAllMediaAvailability` looks at the message as it is now.
  const places = () => after.media.map(({ id }) => second.known.getState().files[id]?.address);
  await jonas.on(() => second.downloadMedia(after, after.media[0]));
  expect(places()).toEqual([after.media[0].url, undefined]);
  await jonas.on(() => second.checkAllMediaAvailability(after, after.media));
  expect(places()).toEqual(after.media.map(({ url }) => url));
});

test('of two tabs that download the same at once one keeps its file, which the other may be playing already', async () => {
  await send('for both', [await picked('long.mp3', words(900), 'audio/mpeg')]);
  const message = await find(jonas, 'for both');
  const moved = vi.spyOn(fileSystem, 'move');
  const download = () => jonas.on(() => new Attachments(jonas.device).downloadMedia(message, message.media[0]));
  const [one, other] = await Promise.all([download(), download()]);
  // Both downloads return the same address, and it is also the one the message keeps. Only one
  // file was moved into the audio folder, so the later tab didn't put its own in the place of one
  // that may be open.
  expect([other, (await find(jonas, 'for both')).media[0].url]).toEqual([one, one]);
  expect(moved.mock.calls.filter(([, to]) => to.includes('/media/audio/')).length).toBe(1);
});

test('a video keeps its small picture once it is here, also at the next start', async () => {
  await send('a film', [await photo('film.png')]);
  const before = await find(jonas, 'a film');
  // It is a photo that is only called a video, so that it has a preview on the server. In contrast
  // to a picture, a video keeps `preview` beside its `address`, both in the `Attachments` that
  // downloaded it and in one made later.
  const item = { ...before.media[0], type: 'video/mp4' };
  const attachments = jonas.on(() => new Attachments(jonas.device));
  await jonas.on(() => attachments.locate(before, item));
  await soon(() => expect(attachments.known.getState().files[item.id]?.preview).toBeTruthy());
  const url = await jonas.on(() => attachments.downloadMedia(before, item));
  const later = jonas.on(() => new Attachments(jonas.device));
  await jonas.on(() => later.locate(before, { ...item, url: url ?? '' }));
  for (const { known } of [attachments, later]) {
    const { address, preview = '' } = known.getState().files[item.id] ?? {};
    expect([address, await jonas.on(() => fileSystem.sizeOf(pathOfFile(preview)))]).toEqual([url, 24]);
  }
});

test('a photo whose server is busy is neither missing nor without its small picture for ever', async () => {
  await send('a busy server', [await photo('busy.png')]);
  const message = await find(jonas, 'a busy server');
  const item = message.media[0];
  const attachments = jonas.on(() => new Attachments(jonas.device));
  const state = () => attachments.known.getState().files[item.id];
  const fetching = globalThis.fetch;
  // Each refusal is used once: `shift` takes the next one, and an empty list gives undefined,
  // which lets the request through to the server. Two questions and two downloads therefore fail
  // before anything succeeds.
  const refusals = { HEAD: [429, 503], GET: [408, 500] };
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, options) => {
    const isFile = String(address).startsWith(settings.mediaUrl);
    const status = isFile && refusals[options?.method === 'HEAD' ? 'HEAD' : 'GET'].shift();
    return status ? new Response('', { status }) : fetching(address, options);
  });
  const places = new Set<string | undefined>();
  // Collects what a viewer would have seen at each change, not only the end. It must have been
  // 'server' throughout, so not even for a moment did a refusal like 503 count as 'missing'.
  attachments.known.subscribe(() => places.add(state()?.availability));
  await soon(async () => {
    // Its chat is opened again.
    await jonas.on(() => attachments.locate(message, item));
    expect(state()?.preview).toBeTruthy();
  });
  expect(refusals).toEqual({ HEAD: [], GET: [] });
  expect([...places]).toEqual(['server']);
});

test('the file of a message that is taken back goes from both devices with its first page, unless another message shows it', async () => {
  const sent = await picked('lake.pdf', words(500));
  await send('to be taken back', [sent]);
  const message = await find(jonas, 'to be taken back');
  const address = await jonas.on(() => new Attachments(jonas.device).downloadMedia(message, message.media[0]));
  const isThere = (device: ChattingDevice, file = '') => device.on(() => fileSystem.sizeOf(pathOfFile(file)));
  // Derives where the first page lies: a document `…/DOC-1.pdf` has it at
  // `…/media/thumbnails/DOC-1_thumb.jpg`. It is created by hand, and `hasThumbnail` confirms that
  // the app looks in the same place.
  const page = address?.replace(
    /.*\/(.*)\.pdf$/,
    (_, name) => `${jonas.on(() => fileSystem.folders.library)}/media/thumbnails/${name}_thumb.jpg`,
  );
  await jonas.on(async () => (await fileSystem.create(String(page))).close());
  expect(await jonas.on(() => hasThumbnail(String(address)))).toBe(true);
  // A second message with a new id, but the same file on Mara's phone. That is why her file
  // outlasts the first message and goes only when the second one is taken back too, at the end of
  // the test. Jonas's copy belongs to the first message alone and goes with it.
  await send('the same file', [{ ...sent, id: newId() }]);
  expect([await isThere(mara, sent.url), await isThere(jonas, address)]).toEqual([500, 500]);

  const takeBack = (id: string) => mara.on(() => mara.service.deleteMessage(id, true));
  await takeBack(message.id);
  await soon(async () => expect([await isThere(jonas, address), await isThere(jonas, page)]).toEqual([undefined, undefined]));
  expect(await isThere(mara, sent.url)).toBe(500);
  const second = await find(jonas, 'the same file');
  const received = () => jonas.on(() => fileSystem.list(`${fileSystem.folders.library}/media/documents`));
  const before = await received();
  // It is being downloaded just then.
  const fetching = globalThis.fetch;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (...given) => {
    const answer = await fetching(...given);
    if (!String(given[0]).startsWith(settings.mediaUrl)) return answer;
    // The answer is held back until Jonas's store shows the message as deleted, so the download
    // can finish only after that. It must then return no address and leave no new file in his
    // documents folder.
    await takeBack(second.id);
    await soon(() => expect(jonas.store.getState().messages[chat]?.find(({ id }) => id === second.id)?.deletedAt).toBeTruthy());
    return answer;
  });
  expect(await jonas.on(() => new Attachments(jonas.device).downloadMedia(second, second.media[0]))).toBeUndefined();
  expect(await received()).toEqual(before);
  await soon(async () => expect(await isThere(mara, sent.url)).toBeUndefined());
});

test('what a sender names is never taken for a file of this device, nor for an address to ask', async () => {
  const asked = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response());
  const attachments = jonas.on(() => new Attachments(jonas.device));
  // The file really exists on Jonas's device, so if it isn't shown, that is not because nothing
  // lies there.
  const secret = await jonas.on(async () => {
    const path = `${fileSystem.folders.documents}/secret.txt`;
    await (await fileSystem.create(path)).close();
    return path;
  });
  const message = { senderId: mara.userId, senderDeviceId: 'mara-phone', conversationId: chat, id: 'm' } as ChatMessage;
  const { receiverPaths } = await jonas.on(() => MediaPathsService.getStoragePaths());
  // Three addresses that a message could carry: a file of the device, a path that begins in the
  // folder for received images but leads out of it, and a page elsewhere on the web. None of them
  // may appear as `address`, and the single address asked for is made from `serverFileName` and
  // the server's own media address.
  for (const url of [`file://${secret}`, `file://${receiverPaths.images}/../../secret.txt`, 'https://elsewhere.example/pixel.png']) {
    const item = { id: newId(), name: 'x.png', type: 'image/png', url, metadata: { serverFileName: 'theirs' } } as unknown as MessageMedia;
    await jonas.on(() => attachments.locate(message, item));
    expect(attachments.known.getState().files[item.id]).toEqual({ availability: 'server' });
  }
  // The device also tells the server that it is there, whenever it gets round to it.
  const pictures = asked.mock.calls
    .map(([to]) => (to instanceof Request ? to.url : `${to}`))
    .filter((address) => !address.startsWith(`${server.url}/api/`));
  expect(new Set(pictures)).toEqual(new Set([`${server.url}/media/theirs`]));
});

test('to somebody who has no keys yet files go plain, and a quote tells nothing of the keys of what it quotes', async () => {
  const email = 'amina@mivra.example';
  const amina = await signIn(server, email, 'amina-phone');
  const open = await mara.on(() => createConversation({ type: 'direct', participants: [amina.id] }));
  await soon(async () => expect(await mara.device.conversations.getConversation(open.id)).toBeDefined());
  // Comes from the test about the tunnel. The check of the length makes certain that a real key is
  // being looked for in what Amina receives.
  const quoted = (await find(mara, 'too much for this line')).media;
  const secret = attachmentKeys(quoted[0])?.key ?? '';
  expect(secret).toHaveLength(44);

  // The quoted media go in with everything Mara's device knows of them, the keys included. Taking
  // those out is left to the sending, and the search below covers what Amina gets through the
  // conversation as well as through the sync.
  const replyInfo = { replyToMessageId: 'm', replyMedia: quoted };
  const media = [await picked('open.txt', words(50), 'text/plain')];
  await mara.on(() => mara.service.sendMessage({ conversationId: open.id, content: 'for Amina', type: 'media', media, replyInfo }));
  const online = await goOnline(server, amina);
  const topic = online.open(open.id);
  const received = () => JSON.stringify([topic.received, online.sync.received]);
  await soon(() => expect(received()).toContain('for Amina'));
  expect(received()).not.toContain(secret);
  // The part in `(?!…)` allows no further `serverFileName` after the match, so this finds the last
  // one in the text. The file behind it is then fetched without any key and has to read as the
  // plain words.
  const [, name] = /"serverFileName":"([\w-]+)"(?!.*serverFileName)/.exec(received()) ?? [];
  expect(await (await fetch(`${server.url}/media/${name}`)).text()).toBe(new TextDecoder().decode(words(50)));
  await online.leave();
});
