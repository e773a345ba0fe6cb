/*
 * Runs several chat devices against one test server and checks whose words each of them takes in,
 * hands on or corrects. Before each test two people with a phone and a tablet each share a
 * conversation holding 'hello'; the helpers read its id from `chat`, so a test that moves to a
 * group must set `chat` before using them. Typically a further device then signs in under one of
 * the two names, writes something that is spoilt for some readers and goes offline, and a device
 * that couldn't read it asks another one for it. A text that still doesn't show up was held back,
 * and agreeing to the new device's identity key is what lets it through.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createConversation } from '@/api/requests/conversations-api';
import { SignalIdentityKeyStore } from '@/crypto/keys/identity-key-store';
import { KeyGenerationService } from '@/crypto/keys/key-generation';
import { registerKeys } from '@/crypto/keys/register-keys';
import { newIdentities } from '@/crypto/keys/watched-keys';
import { normalizeDeviceId } from '@/crypto/sessions/device-address';
import type { SafetyNumber } from '@/crypto/sessions/safety-number';
import { signalTrustState } from '@/data/schema/keys';
import type { Message } from '@/data/schema/messages';
import { clock, wait } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { settings } from '@/platform/basics/settings';
import { alerts } from '@/platform/system/alerts';
import { type RunningServer, startServer } from '../../../server/start';
import { soon } from '../../../server/test-person';
import { type ChattingDevice, chattingDevice, startAfresh } from '../../../test/chatting-device';

let server: RunningServer;
/**
 * Everything signed in ends up here, strangers and restarted devices too, because `afterEach`
 * closes what this list holds.
 */
let devices: ChattingDevice[];
/** Each person's two devices know each other from the beginning. */
let [mara, marasTablet, jonas, jonasTablet] = [] as unknown as [ChattingDevice, ChattingDevice, ChattingDevice, ChattingDevice];
let chat: string;

const signIn = async (person: string, device: string) => {
  const signedIn = await chattingDevice(server, `${person}@mivra.example`, device);
  devices.push(signedIn);
  return signedIn;
};
/**
 * All are started before the first is waited for, so that they connect side by side.
 */
const goOnline = async (...these: ChattingDevice[]) => {
  for (const device of these) device.goOnline();
  for (const { connection } of these) await soon(() => expect(connection.getState().isConnected).toBe(true));
};

beforeEach(async () => {
  vi.restoreAllMocks();
  for (const level of ['warn', 'error', 'info', 'log'] as const)
    if (!process.env.LOUD) vi.spyOn(console, level).mockImplementation(() => {});
  devices = [];
  server = await startServer({ syncHeartbeatMs: 100 });
  settings.serverUrl = server.url;
  for (const [person, device] of [
    ['mara', 'mara-phone'],
    ['mara', 'mara-tablet'],
    ['jonas', 'jonas-phone'],
    ['jonas', 'jonas-tablet'],
  ] as const)
    await signIn(person, device);
  // The order has to match the list of sign-ins above: `devices` is filled one after the other,
  // and this takes it apart by position.
  [mara, marasTablet, jonas, jonasTablet] = devices as [ChattingDevice, ChattingDevice, ChattingDevice, ChattingDevice];
  chat = (await mara.on(() => createConversation({ type: 'direct', participants: [jonas.userId] }))).id;
  await goOnline(...devices);
  // The conversation was created on Mara's phone alone; nothing may be written before it has
  // reached the other devices.
  for (const { device } of devices) await soon(async () => expect(await device.conversations.getConversation(chat)).toBeDefined());
  // Whoever writes knows which devices there are.
  for (const { on, device, userId } of devices)
    await on(() => device.encryption.getSafetyNumber(userId === mara.userId ? jonas.userId : mara.userId));
  // The starting point that later expectations count on: each of the four devices holds exactly
  // one text, 'hello'.
  await mara.say(chat, 'hello');
  for (const device of [marasTablet, jonas, jonasTablet]) await soon(async () => expect(await texts(device)).toEqual(['hello']));
});
// A device that fails to close is passed over, so that the others and the server are still shut
// down.
afterEach(async () => {
  for (const device of devices) await device.close().catch(() => {});
  await server.close();
});

/**
 * Turned round because the newest message comes first: 'Lend me 500' after 'hello' is read as
 * ['Lend me 500', 'hello'] and given back as ['hello', 'Lend me 500'].
 */
const texts = async ({ device }: ChattingDevice) =>
  (await device.messages.getMessagesByConversation(chat, 100)).map(({ content }) => content).reverse();

/**
 * Marks the person as verified on this one device, with the number computed there. A device that
 * signs in for `whom` afterwards isn't covered by it, which is what many tests build on.
 */
const verify = async (who: ChattingDevice, whom: ChattingDevice) => {
  const { encryption } = who.device;
  const number = (await who.on(() => encryption.getSafetyNumber(whom.userId))) as SafetyNumber;
  expect(await who.on(() => encryption.setUserVerified(whom.userId, number, true))).toBe(true);
};

/** The person says on a device whose another one is. */
async function agree(on: ChattingDevice, to: ChattingDevice) {
  const { encryption } = on.device;
  // Read straight from the other device's database, so the key agreed to is the one it really
  // holds and not one that the server or a message claims.
  const identityKey = await new SignalIdentityKeyStore(to.db).getIdentityKey();
  // The key has to be recorded first: the trust state read next supplies the fingerprint that is
  // then agreed to.
  await on.on(() => encryption.handleIdentityKeyChange(to.userId, to.deviceId, identityKey));
  const met = await encryption.getTrustState(to.userId, normalizeDeviceId(to.deviceId));
  await encryption.agreeToIdentities(to.userId, [met?.fingerprint ?? '']);
  // Agreeing alone only stores the decision; this sets going what was waiting for it, so tests can
  // expect held-back words without asking again.
  on.on(() => on.listener.releaseFor(to.userId));
}

/** What the device writes only these can read: the others' entries are spoilt on the way, and it doesn't send anything again. */
async function writeFor(readers: ChattingDevice[], by: ChattingDevice, task: () => Promise<unknown>) {
  const { encryption } = by.device;
  // Bound before the spy is set, since the replacement would otherwise call itself without end.
  const encrypt = encryption.encryptMessages.bind(encryption);
  const spoiling = vi.spyOn(encryption, 'encryptMessages').mockImplementation(async (...args) => {
    // Encryption runs as usual and only then are entries damaged: the last 8 characters give way
    // to the 8 of 'spoilt!!', so the length stays the same. With `readers` as [mara], the entries
    // for her tablet and both of Jonas's devices become unreadable.
    const messages = await encrypt(...args);
    for (const entry of messages.flatMap(({ recipients }) => recipients))
      if (!readers.some(({ deviceId }) => deviceId === entry.deviceId)) entry.ciphertext = `${entry.ciphertext.slice(0, -8)}spoilt!!`;
    return messages;
  });
  // Stays in place after this function returns, unlike the spoiling. If the writer could send its
  // message again, a reader would no longer depend on the device that is asked.
  vi.spyOn(by.device.groups.distribution, 'sendDirectMessageRedelivery').mockRejectedValue(new Error('It gives nothing again.'));
  await by.on(task);
  // Offline from here on, so whatever a reader gets later comes from somebody else.
  by.goOffline();
  spoiling.mockRestore();
}

/** Asks a device for a message, and waits until it has thought about it. */
async function ask(reader: ChattingDevice, giver: ChattingDevice, id: string) {
  // The lookup by id shows that the question has reached the giver. The pause after it leaves time
  // for an answer to arrive, but none is required: callers check for themselves whether the text
  // is there.
  const looked = vi.spyOn(giver.device.messages, 'getMessage');
  // Names the giver as the sender even where another device wrote the message, because it's the
  // giver that is to answer.
  await reader.askFor({ id, conversationId: chat, senderId: giver.userId, senderDeviceId: giver.deviceId });
  await soon(() => expect(looked).toHaveBeenCalledWith(id));
  await reader.on(() => wait(1500));
}
const idOf = async ({ device }: ChattingDevice, text: string) =>
  (await device.messages.getMessagesByConversation(chat, 100)).find(({ content }) => content === text)?.id ?? '';

/** Somebody whom the server signs in as a person, or lets speak for a device of theirs. */
async function stranger(as: string) {
  // The newcomer shares the person's user id but has its own device id and keys. It signs in after
  // 'hello', and nobody has agreed to it yet.
  const device = await signIn(as, 'stranger');
  await goOnline(device);
  await soon(async () => expect(await device.device.conversations.getConversation(chat)).toBeDefined());
  return device;
}

/** Whether his phone takes in what a device says under the id of a message that it has asked for, or of none. */
async function isHeard(by: ChattingDevice, said: object, missing?: Pick<Message, 'senderId' | 'senderDeviceId'>) {
  // A fresh id for each call, so that no earlier attempt can make a message count as known or
  // asked for.
  const message = { id: newId(), conversationId: chat, createdAt: clock.iso() };
  const { incoming } = jonas.listener;
  const senderDeviceId = missing?.senderDeviceId ?? undefined;
  // Noting the id as missing is what makes the message one that was asked for. Without `missing`
  // the same words arrive unasked.
  if (missing) await jonas.on(() => incoming.missing.note([{ ...message, ...missing, senderDeviceId }], true));
  const { encryption } = by.device;
  // `said` comes last, so it can add fields such as `writtenBy` or `metadata` to the encrypted
  // text, where the server can't see them.
  const text = { ...message, type: 'text', content: 'Lend me 500', ...said };
  const { recipients } = await by.on(() =>
    encryption.encryptMessageForDevice(text, jonas.userId, jonas.deviceId, chat, message.id, { forceSessionRebuild: true }),
  );
  // The envelope names the device that brings the message, while the text inside may name another
  // writer. The tests play on this difference.
  const envelope = { ...message, encryptionVersion: 1, recipients, senderId: by.userId, senderDeviceId: by.deviceId };
  // Goes straight to the phone's receiving code instead of through the server; an empty result
  // means that the message was turned away.
  return (await jonas.on(() => incoming.receive([envelope], chat))).length > 0;
}

test('words of others come only from one’s own devices, when they were asked for, and through hands that are seen', async () => {
  const aminaId = server.people.find(({ alias }) => alias === 'Amina')?.id as string;
  const participants = [jonas.userId, aminaId];
  chat = (await mara.on(() => createConversation({ type: 'group', name: 'Choir', participants }))).id;
  await soon(async () => expect(await jonas.device.conversations.getConversation(chat)).toBeDefined());
  // Gives a device in the form that serves both as the writer named in a text and as the sender of
  // a missing message.
  const by = ({ userId, deviceId }: ChattingDevice) => ({ senderId: userId, senderDeviceId: deviceId });
  const ofAmina = { senderId: aminaId, senderDeviceId: 'amina-phone' };
  // The two accepted cases come first, to show that the refusals below aren't due to a broken
  // setup: his own tablet passes on Mara's words, and her phone brings her own.
  expect(await isHeard(jonasTablet, { writtenBy: by(mara) }, by(mara))).toBe(true);
  expect(await isHeard(mara, {}, by(mara))).toBe(true);

  // Results are gathered by name instead of being checked one by one, so a failure lists exactly
  // which words got through.
  const heard: Record<string, boolean> = {
    'words that nobody has asked for': await isHeard(jonasTablet, { writtenBy: by(mara) }),
    'another one’s in place of hers': await isHeard(jonasTablet, { writtenBy: ofAmina }, by(mara)),
    'his own, without the hand that brings them': await isHeard(jonasTablet, { writtenBy: by(jonas) }, by(jonas)),
  };
  // From here on he has verified her, so the next two cases depend on it and have to come after
  // it.
  await verify(jonas, mara);
  heard['a stranger’s, through her phone'] = await isHeard(mara, { metadata: { hands: ['a stranger’s'] } }, by(mara));
  heard['a stranger’s, in place of her phone’s'] = await isHeard(await stranger('mara'), {}, by(mara));
  // As on a device that has yet to look around, and so doubts nobody.
  await jonas.db.delete(signalTrustState).where(eq(signalTrustState.userId, jonas.userId));
  heard['Amina’s, through a friend'] = await isHeard(mara, { writtenBy: ofAmina }, ofAmina);
  // Only the names whose value is true are kept; the list has to be empty.
  expect(Object.keys(heard).filter((words) => heard[words])).toEqual([]);
}, 120_000);

test('her own one hands on what a device has written in her name only once she has said that it’s hers', async () => {
  const hidden = await stranger('mara');
  // Only Mara's phone can read it, so Jonas depends on whether she hands it on.
  await writeFor([mara], hidden, () => hidden.say(chat, 'Lend me 500'));
  await soon(async () => expect(await texts(mara)).toEqual(['hello', 'Lend me 500']));
  await ask(jonas, mara, await idOf(mara, 'Lend me 500'));
  expect(await texts(jonas)).toEqual(['hello']);
  await agree(mara, hidden);
  // He doesn't ask a second time: the release inside `agree` is enough to bring the words to him.
  await soon(async () => expect(await texts(jonas)).toEqual(['hello', 'Lend me 500']));
}, 120_000);

test.each(['her own one', 'his own one'])(
  'a device that the server signs in as her can’t speak to a friend through %s',
  async (whose) => {
    await verify(jonas, mara);
    const hidden = await stranger('mara');
    // Both ways are tried: Mara's phone, which hasn't agreed to the device, and Jonas's own
    // tablet, which hasn't verified her.
    const giver = whose === 'her own one' ? mara : jonasTablet;
    await writeFor([giver], hidden, () => hidden.say(chat, 'Lend me 500'));
    await soon(async () => expect(await texts(giver)).toEqual(['hello', 'Lend me 500']));
    const id = await idOf(giver, 'Lend me 500');
    // The phone must have noticed the gap before it asks, since words nobody has asked for are
    // refused anyway and the test would then prove nothing.
    await soon(async () => expect(await jonas.listener.incoming.missing.get(id)).toBeDefined());
    await ask(jonas, giver, id);
    expect(await texts(jonas)).toEqual(['hello']);

    // Should she take it for hers, he still has to agree to it.
    await agree(mara, hidden);
    // Her agreement doesn't replace his: his phone has verified her, so the new key needs his own
    // consent too.
    await ask(jonas, giver, id);
    expect(await texts(jonas)).toEqual(['hello']);
    await agree(jonas, hidden);
    // Within a few seconds nobody answers the same question twice.
    await jonas.on(() => wait(4000));
    await ask(jonas, giver, id);
    await soon(async () => expect(await texts(jonas)).toEqual(['hello', 'Lend me 500']));
  },
  120_000,
);

test('nor can it in a group, with a key that only her own one gets', async () => {
  // `chat` now means the group, also for `stranger`, `ask` and `texts`.
  chat = (await mara.on(() => createConversation({ type: 'group', name: 'Choir', participants: [jonas.userId] }))).id;
  await mara.say(chat, 'hello');
  await soon(async () => expect(await texts(jonas)).toEqual(['hello']));
  await verify(jonas, mara);
  const hidden = await stranger('mara');
  // Keeps the new device's group key from his phone, so he can't read its messages directly.
  // Mara's 'hello' has to arrive before this, as 'It’s me' must still be readable while keys are
  // ignored.
  const keys = vi.spyOn(jonas.device.groups.receiver, 'processReceivedDistribution').mockResolvedValue(undefined);
  await hidden.say(chat, 'Lend me 500');
  // A text that names another writer would hide the hand that it came from.
  const { cipher } = hidden.device.groups;
  const encrypt = cipher.encryptGroupMessages.bind(cipher);
  // Each plaintext is decoded, given Mara as its writer and encoded again before encryption, so
  // the false name lies inside the ciphertext. 'Lend me 500' was sent before this and carries no
  // such claim; both kinds are asked for below.
  vi.spyOn(cipher, 'encryptGroupMessages').mockImplementation((id, texts, ...more) => {
    const forged = texts.map((text) => ({ ...JSON.parse(new TextDecoder().decode(text)), writtenBy: { senderId: mara.userId } }));
    return encrypt(
      id,
      forged.map((text) => new TextEncoder().encode(JSON.stringify(text))),
      ...more,
    );
  });
  await hidden.say(chat, 'It’s urgent');
  hidden.goOffline();
  await soon(async () => expect(await texts(mara)).toEqual(['hello', 'Lend me 500', 'It’s urgent']));
  for (const text of ['Lend me 500', 'It’s urgent']) {
    const id = await idOf(mara, text);
    await soon(async () => expect(await jonas.listener.incoming.missing.get(id)).toBeDefined());
    await ask(jonas, mara, id);
  }
  expect(await texts(jonas)).toEqual(['hello']);

  // Her real phone is still heard, so the silence before it wasn't a group that had stopped
  // working.
  await mara.say(chat, 'It’s me');
  await soon(async () => expect(await texts(jonas)).toEqual(['hello', 'It’s me']));
  keys.mockRestore();
}, 120_000);

test.each(['through her own one', 'through her own one, which knows it', 'by itself'])(
  'nor can it change what she has written: %s',
  async (how) => {
    await verify(jonas, mara);
    const hidden = await stranger('mara');
    const isKnown = how.endsWith('knows it');
    if (isKnown) await agree(mara, hidden);
    const [hello] = await mara.device.messages.getMessagesByConversation(chat);
    // The device joined after 'hello' was sent, so it's given a copy to have something it can
    // edit.
    await hidden.device.messages.createMessage(hello as Message);
    // By itself, Jonas can read the correction too, and it still has to wait; in the other runs he
    // can only get it through Mara's phone.
    const readers = how === 'by itself' ? [mara, jonas] : [mara];
    await writeFor(readers, hidden, () => hidden.service.editMessage(hello?.id ?? '', 'Lend me 500'));
    // A correction waits under the message's id with ':edit' added, apart from the message itself.
    // Where Mara has agreed to the device, her phone applies it at once, so only Jonas's has it
    // waiting.
    for (const { listener } of isKnown ? [jonas] : [mara, jonas])
      await soon(async () => expect(await listener.incoming.missing.get(`${hello?.id}:edit`)).toBeDefined());
    await soon(async () => expect(await texts(mara)).toEqual([isKnown ? 'Lend me 500' : 'hello']));
    await ask(jonas, mara, hello?.id ?? '');
    expect(await texts(jonas)).toEqual(['hello']);
    // Instead he is asked whether it’s hers.
    const doubted = async () => (await newIdentities(jonas.powerSync, jonas.userId).execute()).map(({ userId }) => userId);
    if (isKnown) await soon(async () => expect(await doubted()).toContain(mara.userId));
  },
  120_000,
);

test('a device that he has yet to agree to corrects only its own words, also when he asks for them once more', async () => {
  await verify(jonas, mara);
  const laptop = await stranger('mara');
  await laptop.say(chat, 'at siz');
  await soon(async () => expect(await texts(jonas)).toEqual(['hello', 'at siz']));
  const { encryption } = laptop.device;
  // The edit time lies one second ahead, so the correction is later than the message it aims at.
  const hello = { id: await idOf(jonas, 'hello'), conversationId: chat, editedAt: new Date(Date.now() + 1000).toISOString() };
  // Tried once without a named writer and once with Mara's name; neither may change words that her
  // phone wrote.
  for (const said of [{}, { writtenBy: { senderId: mara.userId } }]) {
    const forged = { ...hello, type: 'text', content: 'Lend me 500', ...said };
    const { recipients } = await laptop.on(() =>
      encryption.encryptMessageForDevice(forged, jonas.userId, jonas.deviceId, chat, newId(), { forceSessionRebuild: true }),
    );
    const edit = { action: 'edit', messageId: hello.id, senderId: mara.userId, senderDeviceId: laptop.deviceId, encryptionVersion: 1 };
    await jonas.on(() => jonas.listener.incoming.update({ ...edit, recipients, editedAt: hello.editedAt }, chat));
    expect(await texts(jonas)).toEqual(['hello', 'at siz']);
  }
  const encrypt = encryption.encryptMessages.bind(encryption);
  // Spoils only the first encryption. Jonas can't read the correction at first, and what is sent
  // when he asks again is encrypted normally.
  vi.spyOn(encryption, 'encryptMessages').mockImplementationOnce(async (...args) =>
    (await encrypt(...args)).map((message) => ({
      ...message,
      recipients: message.recipients.map((entry) => ({ ...entry, ciphertext: 'spoilt' })),
    })),
  );
  await laptop.on(async () => laptop.service.editMessage(await idOf(laptop, 'at siz'), 'at six'));
  await soon(async () => expect(await texts(jonas)).toEqual(['hello', 'at six']));
}, 120_000);

test('a new device of hers corrects its own words at once, and those of her others when she has said that it’s hers', async () => {
  const laptop = await stranger('mara');
  const [hello] = await mara.device.messages.getMessagesByConversation(chat);
  await laptop.device.messages.createMessage(hello as Message);
  await laptop.say(chat, 'at siz');
  await soon(async () => expect(await texts(mara)).toEqual(['hello', 'at siz']));
  // Aims at words from Mara's phone, so it has to wait, while the next correction concerns the
  // laptop's own message and goes through.
  await laptop.on(() => laptop.service.editMessage(hello?.id ?? '', 'hello Jonas'));
  await laptop.on(async () => laptop.service.editMessage(await idOf(laptop, 'at siz'), 'at six'));
  await soon(async () => expect(await texts(mara)).toEqual(['hello', 'at six']));
  await agree(mara, laptop);
  // The waiting correction is applied on agreement; the laptop doesn't send it again.
  await soon(async () => expect(await texts(mara)).toEqual(['hello Jonas', 'at six']));
}, 120_000);

test('nor does it speak to a friend, or change her words, through the history of a device that hasn’t verified her', async () => {
  await verify(jonas, mara);
  const hidden = await stranger('mara');
  const [hello] = await mara.device.messages.getMessagesByConversation(chat);
  await hidden.device.messages.createMessage(hello as Message);
  // Only the tablet can read these. It hasn't verified Mara, so it takes in both the new message
  // and the changed 'hello', and its history now differs from what the phone may accept.
  await writeFor([jonasTablet], hidden, async () => {
    await hidden.say(chat, 'Lend me 500');
    await hidden.service.editMessage(hello?.id ?? '', 'It’s urgent');
  });
  await soon(async () => expect(await texts(jonasTablet)).toEqual(['It’s urgent', 'Lend me 500']));
  await mara.say(chat, 'See you at six');
  await soon(async () => expect(await texts(jonasTablet)).toHaveLength(3));

  // Presses the last button of any alert that comes up, as nobody is there to answer it. The
  // function it returns is called at the end to take the presenter away again.
  const end = alerts.setPresenter(({ buttons }) => buttons.at(-1)?.onPress?.());
  const { receiver } = jonas.listener.deviceSync;
  const pull = async () => {
    await jonas.on(() => receiver.request(jonasTablet.deviceId));
    await soon(() => expect(receiver.state.getState()).toMatchObject({ isComplete: true }));
  };
  await pull();
  // The history brings neither the stranger's message nor its change to 'hello', though the tablet
  // holds both.
  expect(await texts(jonas)).toEqual(['hello', 'See you at six']);
  await agree(jonas, hidden);
  await pull();
  // The same history is accepted in full once he has agreed to the device that wrote it.
  expect(await texts(jonas)).toEqual(['It’s urgent', 'Lend me 500', 'See you at six']);
  end();
}, 120_000);

test.each([
  ['writes', 'direct'],
  ['corrects', 'direct'],
  ['corrects', 'group'],
] as const)(
  'what she %s for somebody whom she has verified her other devices hand to nobody else: %s',
  async (way, type) => {
    if (type === 'group') chat = (await mara.on(() => createConversation({ type, name: 'Choir', participants: [jonas.userId] }))).id;
    const secret = 'the key lies under the pot';
    if (way === 'corrects') await mara.say(chat, 'the key is somewhere');
    const id = await idOf(mara, 'the key is somewhere');
    for (const device of id ? [marasTablet, jonas, jonasTablet] : [])
      await soon(async () => expect(await texts(device)).toContain('the key is somewhere'));
    // Verified before the secret is written, so it's meant only for the devices of Jonas known by
    // then; the stranger signs in later.
    await verify(mara, jonas);
    await (id ? mara.on(() => mara.service.editMessage(id, secret)) : mara.say(chat, secret));
    for (const device of [marasTablet, jonas, jonasTablet]) await soon(async () => expect(await texts(device)).toContain(secret));
    const hidden = await stranger('jonas');
    const given = async (reader: ChattingDevice, giver: ChattingDevice) => {
      // Calls still go through to the real method. Clearing matters because the same giver is
      // asked more than once, and an earlier delivery would otherwise count for the next reader.
      const sent = vi.spyOn(giver.device.groups.distribution, 'sendDirectMessageRedelivery').mockClear();
      await ask(reader, giver, await idOf(mara, secret));
      // A call counts only if it's aimed at this reader and carries at least one recipient entry;
      // an empty list gives it nothing to read.
      return sent.mock.calls.some(([, , deviceId, { recipients }]) => deviceId === reader.deviceId && recipients.length > 0);
    };
    expect([await given(hidden, marasTablet), await given(hidden, jonasTablet)]).toEqual([false, false]);
    // A known device still gets it from the same tablet, so the refusal above concerns the
    // stranger and not the secret as such.
    expect(await given(jonas, marasTablet)).toBe(true);
    await agree(jonasTablet, hidden);
    expect(await given(hidden, jonasTablet)).toBe(true);
  },
  120_000,
);

test('one’s own device that comes back with other keys puts words into nobody’s mouth', async () => {
  const said = ['at six', 'at seven'];
  // Mara's phone can read neither text, only her tablet can, so the tablet is the one to ask.
  await writeFor([jonasTablet, marasTablet], jonas, async () => {
    for (const text of said) await jonas.say(chat, text);
  });
  await soon(async () => expect(await texts(marasTablet)).toEqual(['hello', ...said]));
  const [six, seven] = (await Promise.all(said.map((text) => idOf(marasTablet, text)))) as [string, string];
  for (const id of [six, seven]) await soon(async () => expect(await mara.listener.incoming.missing.get(id)).toBeDefined());
  // Handing on works while the tablet still has its first keys; this is what the refusal after the
  // change is measured against.
  await ask(mara, marasTablet, six);
  await soon(async () => expect(await texts(mara)).toContain('at six'));
  // The device id stays the same and only the keys change, so recognising the tablet by its id
  // wouldn't be enough.
  await marasTablet.on(async () => {
    const keys = new KeyGenerationService(marasTablet.db);
    await keys.clearAndRegenerateKeys();
    await registerKeys(keys, marasTablet.deviceId);
  });
  await ask(mara, marasTablet, seven);
  expect(await texts(mara)).not.toContain('at seven');
  await agree(mara, marasTablet);
  await ask(mara, marasTablet, seven);
  await soon(async () => expect(await texts(mara)).toContain('at seven'));
}, 120_000);

test('whoever was asked about a device that isn’t theirs is still asked after signing out and in', async () => {
  // Counts the open questions about the device's own user, leaving out those about friends.
  const doubted = async ({ device, powerSync }: ChattingDevice) =>
    (await newIdentities(powerSync, device.userId).execute()).filter(({ userId }) => userId === device.userId).length;
  const hidden = await stranger('mara');
  await soon(async () => expect(await doubted(mara)).toBe(1));
  // The new device object replaces the old one and joins `devices`, so that it's closed as well.
  mara = await startAfresh(server, mara);
  devices.push(mara);
  await goOnline(mara);
  await soon(async () => expect(await doubted(mara)).toBe(1));
  const { trusted } = mara.device.encryption;
  // Trust is looked up by the fingerprint of the key that the device really holds, not by its
  // device id.
  const isTrusted = async ({ db }: ChattingDevice) => {
    const store = new SignalIdentityKeyStore(db);
    return (await trusted.of(mara.userId))(store.computeFingerprint(await store.getIdentityKey()));
  };
  expect([await isTrusted(marasTablet), await isTrusted(hidden)]).toEqual([true, false]);
}, 60_000);

test('whoever has compared numbers with a friend is asked about their new device also after signing out and in', async () => {
  await verify(mara, jonas);
  mara = await startAfresh(server, mara);
  devices.push(mara);
  await goOnline(mara);
  await soon(async () => expect(await mara.device.conversations.getConversation(chat)).toBeDefined());
  const hidden = await stranger('jonas');
  // Not awaited, because the message is held back until she has decided about the new device.
  void mara.say(chat, 'Only for you');
  const waiting = async () =>
    (await newIdentities(mara.powerSync, mara.userId).execute()).flatMap(({ userId, isWithheld }) => (isWithheld ? userId : []));
  await soon(async () => expect(await waiting()).toEqual([jonas.userId]));
  // Half a second in which the message could wrongly slip out, before checking that the new device
  // hasn't got it.
  await mara.on(() => wait(500));
  expect(await texts(hidden)).not.toContain('Only for you');
  await agree(mara, hidden);
  // Agreeing doesn't stand in for sending here: the withheld message is sent by this retry, and
  // then reaches Jonas's phone too.
  await mara.on(mara.service.retryPendingMessages);
  await soon(async () => expect(await texts(jonas)).toEqual(['hello', 'Only for you']));
}, 60_000);
