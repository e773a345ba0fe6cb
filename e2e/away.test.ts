/*
 * Plays one long story in one world, with four people who share the group "Allotment": Mara, Jonas
 * and Amina enter by name, Lee as a guest of the demo. beforeAll opens the world and fills the
 * shared variables, and the tests then run in order on the same windows, each beginning in the
 * chats where the one before it ended. So none can be left out, moved or run alone: the last test
 * compares what each of the four sees with what was said before. Helpers drive the windows, while
 * desk changes the membership by request.
 */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { signIn, type TestPerson } from '../server/test-person';
import { attach } from './attach';
import { write } from './talk';
import { openWorld } from './world';

type Window = { page: Page };
/**
 * A participant has two ids: id is the place in the group, which the participants address takes,
 * and user_id tells whose place it is.
 */
type Group = { id: string; participants: { id: string; user_id: string }[] };

let world: Awaited<ReturnType<typeof openWorld>>;
let mara: Window;
let jonas: Window;
let amina: Window;
let lee: Window;
/** Mara's computer, on which she looks after the members */
let desk: TestPerson;
let group: Group;

/** All that is said here fits on it. */
const TALL = { viewport: { width: 390, height: 1800 } };

/**
 * Only knows the people of the server's list; the guest brings an id from the sign-in. An unknown
 * alias gives an empty string.
 */
const idOf = (name: string) => world.server.people.find(({ alias }) => alias === name)?.id ?? '';
const open = ({ page }: Window, name: string) =>
  page
    .getByRole('button', { name: new RegExp(name) })
    .first()
    .click();
const back = ({ page }: Window) => page.getByRole('button', { name: 'Back' }).last().click();
/**
 * A string matches any part of the label, so 'The gate is open' doesn't find 'The gate is opn'.
 */
const message = ({ page }: Window, text: string | RegExp) => page.getByRole('article', { name: text }).last();

async function choose({ page }: Window, option: string) {
  await page.getByRole('button', { name: 'Chat options' }).click();
  await page.getByRole('menuitem', { name: option }).click();
}
async function change(person: Window, text: string, option: string) {
  await message(person, text).click({ button: 'right' });
  await person.page.getByRole('menuitem', { name: option }).click();
}
async function takeBack(person: Window, text: string) {
  await change(person, text, 'Delete');
  await person.page.getByRole('button', { name: 'Delete for everyone' }).click();
}
async function correct(person: Window, text: string, better: string) {
  await change(person, text, 'Edit');
  await person.page.getByPlaceholder(/^Message /).fill(better);
  await person.page.keyboard.press('Enter');
}
/**
 * Returns only when every named reader shows the text. Whoever is left out of readers isn't waited
 * for, as Amina while she is away.
 */
async function say(person: Window, text: string, ...readers: Window[]) {
  await write(person.page, text);
  for (const reader of readers) await message(reader, text).waitFor();
}
/**
 * The request wants the id of the place and not of the person, so it is looked up among the
 * participants the group was created with.
 */
const remove = (name: string) => {
  const place = group.participants.find((one) => one.user_id === idOf(name));
  return desk.ask('PUT', `/api/participants/${place?.id}`, { status: 'left' });
};

beforeAll(async () => {
  world = await openWorld();
  const guest = async () => {
    const person = await world.person();
    // Listening begins before the click, or a quick answer could pass unheard.
    const signedIn = person.page.waitForResponse((response) => response.url().endsWith('/auth/guest') && response.ok());
    await person.page.getByRole('button', { name: 'Try the demo' }).click();
    const { user } = await (await signedIn).json();
    await person.page.getByRole('tab', { name: 'Chats' }).waitFor();
    return { ...person, id: user._id as string };
  };
  const [one, two, three, four] = await Promise.all([
    world.enter('Mara', TALL),
    world.enter('Jonas', TALL),
    world.enter('Amina', TALL),
    guest(),
  ]);
  [mara, jonas, amina, lee] = [one, two, three, four];
  desk = await signIn(world.server, 'mara@mivra.example', 'desk');
  const participants = [idOf('Jonas'), idOf('Amina'), four.id];
  group = (await desk.ask('POST', '/api/conversations', { type: 'group', name: 'Allotment', participants })).body;
  for (const person of [mara, jonas, amina, lee]) await open(person, 'Allotment');
  await say(mara, 'The seeds are here', jonas, amina, lee);
}, 120_000);
afterAll(() => world?.close());

test('whoever comes back to a chat sees what was felt about it meanwhile', async () => {
  // By the second visit all have read it.
  for (let visit = 0; visit < 2; visit++) {
    await back(lee);
    await open(lee, 'Allotment');
    await message(lee, 'The seeds are here').waitFor();
  }
  await back(lee);
  await change(jonas, 'The seeds are here', 'React with 👍');
  // Mara's window shows that the reaction has gone out while Lee is outside the chat.
  await mara.page.getByRole('button', { name: '👍 1' }).waitFor();
  await expect.poll(() => lee.page.getByRole('button', { name: /Allotment/ }).count()).toBeGreaterThan(0);
  await lee.page.waitForTimeout(1000);
  await open(lee, 'Allotment');
  await lee.page.getByRole('button', { name: '👍 1' }).waitFor();
});

test('whoever is taken back into a group has what was written and corrected for them, also after a new sign-in, and nothing else', async () => {
  await say(mara, 'Bring water', jonas, amina, lee);
  await back(amina);
  await amina.page.close();
  // Amina is still a member here but has no window. This text is hers; the next one, said after
  // her removal, isn't.
  await say(mara, 'The gate is opn', jonas, lee);
  await remove('Amina');
  await jonas.page.getByText('Amina left the conversation, removed by Mara').waitFor();
  await say(mara, 'A bench for Amina', jonas, lee);
  // The correction comes after her removal, and yet she is to find it when she returns.
  await correct(mara, 'The gate is opn', 'The gate is open');
  for (const one of [jonas, lee]) await message(one, 'The gate is open').waitFor();
  // What was written in the last ten seconds before they come is for them in any case.
  await mara.page.waitForTimeout(11_000);
  await desk.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [idOf('Amina')] });

  amina = await world.enter('Amina', TALL);
  await open(amina, 'Allotment');
  await message(amina, 'The gate is open').waitFor();
  await say(mara, 'Welcome back', jonas, lee, amina);
  // Counted only after 'Welcome back' has arrived, so the missing text can't simply be late.
  expect(await message(amina, 'A bench for Amina').count()).toBe(0);
}, 120_000);

test('a text that is deleted for everyone goes from a friend who has left the chat', async () => {
  for (const one of [mara, jonas]) await back(one);
  await open(mara, 'Jonas');
  await open(jonas, 'Mara');
  await say(mara, 'My PIN is 4711', jonas);
  await choose(jonas, 'Leave Chat');
  await jonas.page.getByRole('alertdialog').getByRole('button', { name: 'Leave' }).click();
  await jonas.page.getByRole('button', { name: 'Archived' }).click();
  await open(jonas, 'Mara');
  // The text has to be there first, since waiting for something detached succeeds at once when it
  // was never shown.
  await message(jonas, 'My PIN is 4711').waitFor();
  await takeBack(mara, 'My PIN is 4711');
  await message(jonas, 'My PIN is 4711').waitFor({ state: 'detached' });
  // Once out of the chat and once out of the archive. Both then return to the group, where the
  // next tests expect them.
  await back(jonas);
  await back(jonas);
  await open(jonas, 'Allotment');
  await back(mara);
  await open(mara, 'Allotment');
});

test('what hadn’t left yet isn’t cleared away without a word', async () => {
  await lee.page.context().setOffline(true);
  await write(lee.page, 'I bring the spade');
  await choose(lee, 'Clear Chat');
  await lee.page.getByText("1 message can't be sent without a connection.").waitFor();
  // Cancel keeps the waiting message: it reaches Mara once Lee is online again.
  await lee.page.getByRole('button', { name: 'Cancel' }).click();
  await lee.page.context().setOffline(false);
  await message(mara, 'I bring the spade').waitFor();
  await choose(lee, 'Clear Chat');
  await lee.page.getByRole('alertdialog').getByRole('button', { name: 'Clear' }).click();
  await open(lee, 'Allotment');
  await say(mara, 'And who brings tea?', lee, jonas);
  await lee.page.reload();
  await message(lee, 'And who brings tea?').waitFor();
  // Only the one text said since the clearing is left, and the reload has brought none of the
  // others back.
  expect(await lee.page.getByRole('article').count()).toBe(1);
});

test('no words wait for a file that was taken back', async () => {
  // The handler neither answers nor refuses, so these requests hang. The later text has to reach
  // Mara all the same.
  await jonas.page.route('**/graphql', () => {});
  await attach(jonas.page, 'Select Files', [{ name: 'taxes.txt', buffer: Buffer.alloc(50_000, 'a') }]);
  await write(jonas.page, 'The plan');
  await message(jonas, 'The plan').waitFor();
  await takeBack(jonas, 'The plan');
  await write(jonas.page, 'Sorry, the wrong file');
  await message(mara, 'Sorry, the wrong file').waitFor({ timeout: 10_000 });
  await jonas.page.unroute('**/graphql');
});

test('while only the sync service is away whoever makes a group finds it, and all read what is written there', async () => {
  // letThrough ends the hold. Until it is called the new tablet can only say that its
  // conversations are late, while Mara and Jonas already read the new group.
  const letThrough = world.server.controls.holdSyncStreams();
  world.server.controls.dropSyncStreams();
  const tablet = await world.enter('Amina');
  await back(mara);
  await mara.page.getByRole('button', { name: 'New message' }).click();
  await mara.page.getByRole('button', { name: 'New Group' }).click();
  await mara.page.getByRole('checkbox', { name: 'Jonas' }).click();
  await mara.page.getByRole('button', { name: 'Next' }).click();
  await mara.page.getByLabel('Group name').fill('Weeding');
  await mara.page.getByRole('button', { name: 'Create' }).click();
  await write(mara.page, 'On Sunday?');
  for (const one of [mara, jonas]) {
    await back(one);
    await open(one, 'Weeding');
    await message(one, 'On Sunday?').waitFor();
  }
  // A device that has never had anything says what is the matter, and has all of it in the end.
  await tablet.page.getByText('Your conversations are late').waitFor();
  letThrough();
  await tablet.page.getByRole('button', { name: /Allotment/ }).waitFor();
  await say(jonas, 'Gladly', mara);
});

test('in the end everybody sees the same of their time', async () => {
  for (const one of [mara, jonas]) {
    await back(one);
    await open(one, 'Allotment');
  }
  await say(lee, 'See you there', mara, jonas, amina);
  const first = ['The seeds are here', 'Bring water', 'The gate is open'];
  const last = ['Welcome back', 'I bring the spade', 'And who brings tea?', 'Sorry, the wrong file', 'See you there'];
  const all = [...first, 'A bench for Amina', ...last];
  // Gives the known texts that are shown, in the order of all and not of the screen, so this
  // checks who has what and not the sequence.
  const seen = async ({ page }: Window) => {
    const texts = await page.getByRole('article').evaluateAll((shown) => shown.map((one) => one.getAttribute('aria-label') ?? ''));
    return all.filter((text) => texts.some((label) => label.includes(text)));
  };
  // Lee cleared the chat before the question about tea, so of the five last texts slice(2) leaves
  // three: the tea, the wrong file and the goodbye.
  await expect.poll(() => Promise.all([mara, jonas, lee].map(seen))).toEqual([all, all, last.slice(2)]);
  // Amina's new sign-in has six of the nine: the corrected gate and the five said after her
  // return, but neither the two she had read on the closed page nor the bench.
  await expect.poll(() => seen(amina)).toEqual(['The gate is open', ...last]);
});
