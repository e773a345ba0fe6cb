/*
 * Keeps one group open on three people's pages while a second session of its owner changes rules
 * and members through the API, and checks that menus, field and notices follow. The steps build on
 * one another: messages, drafts and the group's name from early steps are looked for again much
 * later, so their order matters. What was begun under one rule, be it a voice note or a draft, has
 * to be there when the rule is lifted.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { signIn } from '../server/test-person';
import { write } from './talk';
import { openWorld, type Person } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
// If opening the world failed there is nothing to close, and a second error here would only
// distract from the first.
afterAll(() => world?.close());

const message = ({ page }: Person, text: string) => page.getByRole('article', { name: text });
/**
 * The name after 'Message' is left open, because the group is renamed during the test.
 */
const field = ({ page }: Person) => page.getByPlaceholder(/^Message /);
const lift = (person: Person, text: string) => message(person, text).click({ button: 'right' });
const option = ({ page }: Person, name: string) => page.getByRole('menuitem', { name, exact: true });

/** What the open menu of a message offers, but for the emojis. */
const offered = ({ page }: Person) =>
  page
    .getByRole('menu', { name: 'Message options' })
    .getByRole('menuitem')
    .allTextContents()
    .then((texts) => texts.map((text) => text.replace(/[^A-Za-z ]/g, '')).filter(Boolean));

test('what is offered follows the rules while the group stays open, and nothing that was begun is lost', { timeout: 300_000 }, async () => {
  const tablet = await signIn(world.server, 'mara@mivra.example', 'tablet');
  const idOf = (name: string) => world.server.people.find(({ alias }) => alias === name)?.id;
  const { body: group } = await tablet.ask('POST', '/api/conversations', {
    type: 'group',
    name: 'Choir',
    participants: [idOf('Jonas'), idOf('Amina')],
    settings: { can_pin_messages: true },
  });
  // A person's place in the group has an id of its own, apart from the id of the person. The
  // request that takes Amina out needs the id of the place.
  const placeOf = (name: string) => group.participants.find((place: { user_id: string }) => place.user_id === idOf(name)).id;
  const [mara, jonas, amina] = await Promise.all([world.enter('Mara'), world.enter('Jonas'), world.enter('Amina')]);
  const all = [mara, jonas, amina];
  for (const { page } of all) await page.getByRole('button', { name: 'Choir' }).click();
  // Sends only what changes. A call without a name gives the page no new heading to wait for, so
  // the checks after such a call wait for its effect instead.
  const rule = (settings: Record<string, string | boolean>) => tablet.ask('PUT', `/api/conversations/${group.id}`, settings);
  /** The new name shows when the new rule has come. */
  const ruleFor = async ({ page }: Person, name: string, settings: Record<string, boolean>) => {
    await rule({ name, ...settings });
    await page.getByRole('heading', { name, exact: true }).waitFor();
  };
  await write(jonas.page, 'I bring the cake');
  await write(amina.page, 'And I the tea');
  // All three need the last message before the rules begin to change, as later steps open menus on
  // these two messages.
  for (const person of all) await message(person, 'And I the tea').waitFor();

  // A note outlives the rule that came while it was spoken, and leaves once that is gone.
  await jonas.page.getByRole('button', { name: 'Record voice note' }).click();
  // The timer shows that the recording runs, so the rule really comes in the middle of it.
  await jonas.page.getByRole('timer').waitFor();
  await ruleFor(jonas, 'Quiet choir', { can_send_voice_messages: false });
  await jonas.page.getByRole('button', { name: /^Stop/ }).click();
  // The first attempt is refused with a notice. Nothing is recorded anew before the second 'Send'
  // further down, so what reaches Mara then is this same note.
  await jonas.page.getByRole('button', { name: 'Send', exact: true }).click();
  await jonas.page.getByText('Only admins can send voice messages in Quiet choir.').waitFor();
  await jonas.page.getByRole('button', { name: 'OK' }).click();
  await ruleFor(jonas, 'Loud choir', { can_send_voice_messages: true });
  await jonas.page.getByRole('button', { name: 'Send', exact: true }).click();
  await message(mara, 'Audio').waitFor();

  // Also a menu that is open already.
  await field(jonas).fill('What I was about to say');
  await lift(jonas, 'I bring the cake');
  // `offered` keeps only letters and spaces, so an entry that is nothing but an emoji becomes
  // empty and drops out.
  expect(await offered(jonas)).toEqual(['Copy', 'Reply', 'Pin', 'Edit', 'Forward', 'Delete']);
  await rule({ can_pin_messages: false, can_send_messages: false });
  // Nobody opens the menu again: Reply, Pin and Edit have to vanish from the one that is already
  // up.
  await expect.poll(() => offered(jonas)).toEqual(['Copy', 'Forward', 'Delete']);
  // Reacting still works while writing is forbidden.
  await option(jonas, 'React with ❤️').click();
  await mara.page.getByRole('button', { name: '❤️ 1' }).waitFor();
  await jonas.page.getByText('Only admins can write in this group.').waitFor();
  await rule({ can_send_messages: true });
  // The draft was typed before writing was forbidden and has to be back once it is allowed.
  await expect.poll(() => field(jonas).inputValue()).toBe('What I was about to say');

  // Escape calls off what was begun, and leaves the conversation and the words where they are.
  const begun = jonas.page.getByRole('group', { name: /^(Answer|Editing message)$/ });
  for (const name of ['Reply', 'Edit']) {
    await lift(jonas, 'I bring the cake');
    await option(jonas, name).click();
    await begun.waitFor();
    // Escape goes to whatever has the focus, so the field must have it before the key is pressed.
    await expect.poll(() => field(jonas).evaluate((one) => one === document.activeElement)).toBe(true);
    await jonas.page.keyboard.press('Escape');
    await begun.waitFor({ state: 'detached' });
    // After 'Edit' too the earlier draft has to stand here, and not the text of the message that
    // was being edited.
    expect(await field(jonas).inputValue()).toBe('What I was about to say');
  }

  // Whoever is removed while they look at the group still sees whose it is, and is offered what they can do alone.
  await field(amina).fill('I am not done');
  await amina.page.getByRole('button', { name: 'Chat options' }).click();
  await amina.page.getByRole('menuitem', { name: 'Settings' }).click();
  const row = (name: string) => amina.page.getByRole('listitem').filter({ hasText: name });
  await row('Mara').getByText('Owner').waitFor();
  // Amina is taken out while her settings screen is open, so the rows below have to change without
  // her doing anything.
  await tablet.ask('PUT', `/api/participants/${placeOf('Amina')}`, { status: 'left' });
  await row('You').getByText('Left').waitFor();
  await row('Mara').getByText('Owner').waitFor();
  await amina.page.getByRole('button', { name: 'Back' }).last().click();
  await amina.page.getByText('You are no longer in this group.').waitFor();
  await lift(amina, 'And I the tea');
  expect(await offered(amina)).toEqual(['Copy', 'Forward', 'Delete']);
  // A count doesn't wait, so it is taken while the menu is already open.
  expect(await option(amina, 'React with ❤️').count()).toBe(0);
  await option(amina, 'Forward').click();
  await amina.page.getByRole('heading', { name: 'Forward to' }).waitFor();
  // Kept for the end, when the message it forwards has been deleted and the same address has to
  // show a notice instead.
  const forwarding = amina.page.url();
  await amina.page.getByRole('button', { name: 'Back' }).last().click();
  await lift(amina, 'And I the tea');
  await option(amina, 'Delete').click();
  expect(await amina.page.getByRole('button', { name: 'Delete for everyone' }).count()).toBe(0);
  await amina.page.getByRole('button', { name: 'Delete for me' }).click();
  await message(amina, 'And I the tea').waitFor({ state: 'detached' });
  // Amina was removed by somebody else, so she is simply back when added again, with her draft in
  // the field. Jonas, who leaves by himself further down, is asked first.
  await tablet.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [idOf('Amina')] });
  await expect.poll(() => field(amina).inputValue()).toBe('I am not done');
  // Sends the draft just as it was kept. Its arrival at Mara shows that Amina can write again.
  await field(amina).press('Enter');
  await message(mara, 'I am not done').waitFor();
  await amina.page.goto(forwarding);
  await amina.page.getByText('This message is no longer there.').waitFor();

  // Whoever has left by themselves finds the question whether they come back.
  await jonas.page.getByRole('button', { name: 'Chat options' }).click();
  await jonas.page.getByRole('menuitem', { name: 'Leave Chat' }).click();
  await jonas.page.getByRole('button', { name: 'Leave', exact: true }).click();
  await mara.page.getByText('Jonas left the conversation').waitFor();
  await tablet.ask('POST', `/api/conversations/${group.id}/participants`, { participant_ids: [idOf('Jonas')] });
  // The group has been called 'Loud choir' since the last call of `ruleFor`.
  const asked = jonas.page.getByRole('button', { name: 'Loud choir' });
  await asked.getByText('Do you want to join').waitFor();
  await asked.getByLabel('1 unread').waitFor();
  await asked.click();
  await jonas.page.getByRole('button', { name: 'Accept' }).click();
  // This draft has now outlived a forbidden field, two calls of Escape, and leaving and joining
  // again.
  await expect.poll(() => field(jonas).inputValue()).toBe('What I was about to say');
  // Compares the problems themselves and not their number, so a failure tells what they were.
  expect(all.flatMap(({ problems }) => problems)).toEqual([]);
});
