/*
 * Conversations are taken through their later life here: searched, archived, muted, left, deleted,
 * renamed and asked for by strangers. The tests share one world and its server, and within each
 * test the steps build on what the earlier ones left behind. Most locators are made once and
 * looked up anew at each use, so the same row can be awaited in the list, among the archived and
 * in search results. Where an absence is checked by a count, something that does appear is awaited
 * first, because a count doesn't wait.
 */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { signIn } from '../server/test-person';
import { open, write } from './talk';
import { openWorld, type Person } from './world';

let world: Awaited<ReturnType<typeof openWorld>>;
beforeAll(async () => {
  world = await openWorld();
});
afterAll(() => world?.close());

/**
 * A name given as a string matches any part of the label, whatever the case, so the text of a
 * message is enough to find its article.
 */
const message = ({ page }: Person, text: string) => page.getByRole('article', { name: text });
const back = (page: Page) => page.getByRole('button', { name: 'Back' }).last().click();

async function choose(page: Page, option: string) {
  await page.getByRole('button', { name: 'Chat options' }).click();
  await page.getByRole('menuitem', { name: option }).click();
}

/** What is uncovered by a swipe, or by an arrow key. */
async function uncover(page: Page, row: string, action: string) {
  // The row text becomes a regular expression as it stands, so signs with a special meaning there
  // would need escaping. The exact name in the next step keeps Archive apart from Archived and
  // Unarchive, and Mute from Unmute.
  await page.getByRole('button', { name: new RegExp(row) }).press('ArrowLeft');
  await page.getByRole('button', { name: action, exact: true }).click();
}

test('a sentence is found again, and a conversation is put away, found, muted and brought back', { timeout: 120_000 }, async () => {
  const mara = await world.enter('Mara');
  const { page } = mara;
  await open(page, 'Jonas');
  // Sixty lines keep the first messages far from the last one, so that going from one hit to the
  // other has to move the chat.
  const talk = Array.from({ length: 60 }, (_, line) => `Line ${line}`);
  await write(page, "I don't know", 'Send me an e-mail', 'The train leaves at 12:30', ...talk, 'Don’t be late');
  await choose(page, 'Search');
  const field = page.getByLabel('Search messages...');
  for (const [words, found] of Object.entries({ 'e-mail': 'Send me an e-mail', '12:30': 'The train leaves at 12:30' })) {
    await field.fill(words);
    await page.getByText('1 of 1').waitFor();
    await expect.poll(() => message(mara, found).isVisible()).toBe(true);
  }
  // Whoever answers what they have found can write at once.
  await message(mara, 'The train leaves at 12:30').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Reply' }).click();
  await expect.poll(() => page.getByPlaceholder('Message Jonas').evaluate((input) => input === document.activeElement)).toBe(true);
  await choose(page, 'Search');
  await field.fill("don't");
  // The field has a straight apostrophe and the last message a curly one. Two hits mean that both
  // spellings count as the same.
  await page.getByText('1 of 2').waitFor();
  const hits = ["I don't know", 'Don’t be late'];
  // Gives the place in hits of the message that is in view: 0 for the first, 1 for the last, -1
  // for neither. Only the upper edge counts, which must lie between 0 and 780. An article that
  // isn't there becomes null after 200 ms instead of ending the test with an error.
  const inView = async () => {
    const boxes = await Promise.all(
      hits.map((hit) =>
        message(mara, hit)
          .boundingBox({ timeout: 200 })
          .catch(() => null),
      ),
    );
    return boxes.findIndex((box) => box && box.y > 0 && box.y < 780);
  };
  // Waits until two looks, half a second apart, agree on a hit, so a chat still scrolling isn't
  // taken for settled. With the looks -1, 0, 0 the first sets at to -1, the second sets it to 0,
  // and the third ends the loop with 0. Neither in view is no rest, however often it is seen.
  const atRest = async () => {
    let at = -1;
    for (let now = await inView(); now < 0 || now !== at; now = await inView()) {
      at = now;
      await page.waitForTimeout(500);
    }
    return at;
  };
  const first = await atRest();
  await field.press('Enter');
  await page.getByText('2 of 2').waitFor();
  // The other of two hits is 1 - first: 0 gives 1, and 1 gives 0. So it stays open which hit the
  // search shows first.
  await expect.poll(inView).toBe(1 - first);
  // The next Enter goes on from here.
  expect(await field.evaluate((input) => input === document.activeElement)).toBe(true);
  // Whoever leaves in the middle of a search begins the next one, elsewhere, without its hits.
  await page.goBack();
  await open(page, 'Amina');
  await choose(page, 'Search');
  // The Done button shows that the search is open. Without this wait the count could be zero
  // merely because nothing is drawn yet.
  await page.getByRole('button', { name: 'Done' }).waitFor();
  expect(await page.getByText('2 of 2').count()).toBe(0);
  await page.getByRole('button', { name: 'Done' }).click();
  await back(page);

  await uncover(page, 'Jonas', 'Archive');
  await page.getByRole('button', { name: 'Archived' }).click();
  // Only Jonas was archived, so a search for Amina must come up empty here before "jon" finds him.
  await page.getByPlaceholder('Search archived...').fill('amina');
  await page.getByText('No archived conversations').waitFor();
  await page.getByPlaceholder('Search archived...').fill('jon');
  await uncover(page, 'Jonas', 'Mute');
  await page.getByRole('radio', { name: 'For 1 Hour' }).click();
  await page.getByRole('button', { name: /Jonas/ }).getByLabel('Muted').waitFor();
  await uncover(page, 'Jonas', 'Unarchive');
  await back(page);
  const row = page.getByRole('button', { name: /Jonas/ });
  await row.getByLabel('Muted').waitFor();
  await uncover(page, 'Jonas', 'Unmute');
  await page.getByRole('radio', { name: 'Unmute' }).click();
  await row.getByLabel('Muted').waitFor({ state: 'detached' });

  // What is deleted is found no more, also by a search that had found it.
  await page.getByPlaceholder('Search').fill('e-mail');
  await page.getByRole('button', { name: /Send me an e-mail/ }).click();
  await message(mara, 'Send me an e-mail').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await page.getByRole('button', { name: 'Delete for me' }).click();
  await back(page);
  // The field still holds "e-mail" at this point, as it is emptied only in the next step. So this
  // is the same search, seen after its hit was deleted.
  await page.getByRole('button', { name: 'Search all people' }).waitFor();
  await page.getByPlaceholder('Search').fill('');

  // What somebody has left stays readable, and is found.
  await open(page, 'Jonas');
  await choose(page, 'Leave Chat');
  await page.getByRole('button', { name: 'Leave', exact: true }).click();
  // Leaving alone must have put the conversation among the archived, as nothing was archived by
  // hand this time.
  await page.getByRole('button', { name: 'Archived' }).click();
  await row.waitFor();
  await back(page);
  await page.getByPlaceholder('Search').fill('train');
  // The search in the main list reaches archived conversations too. The filter takes the row that
  // bears the mark.
  await row.filter({ has: page.getByLabel('Archived') }).click();
  await message(mara, 'The train leaves at 12:30').waitFor();
  await page.getByText('You are no longer in this chat.').waitFor();
  await choose(page, 'Delete Chat');
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await page.getByRole('button', { name: 'Search all people' }).waitFor();
  expect(mara.problems).toEqual([]);
});

test('a group is renamed, says who came and who left, and stays readable for who is out', { timeout: 120_000 }, async () => {
  const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
  // Both have the group open before anything is written, so the messages must arrive while they
  // look on.
  for (const { page } of [mara, jonas]) await open(page, 'Sunday hike');
  await write(mara.page, 'We meet at nine');
  await message(jonas, 'We meet at nine').waitFor();
  await write(jonas.page, 'I bring the map');
  await message(mara, 'I bring the map').waitFor();
  await choose(mara.page, 'Settings');
  // Blanks are no name: then it is called after those who are in it.
  for (const [name, title] of Object.entries({ '  ': 'you, Amina, Mara', ' Monday hike ': 'Monday hike' })) {
    await mara.page.getByRole('button', { name: 'Edit', exact: true }).click();
    await mara.page.getByLabel('Group name').fill(name);
    await mara.page.getByRole('button', { name: 'Save' }).click();
    // The title is read on Jonas's page, so "you" is Jonas there, and each change must have
    // reached him before the next begins. The blank name comes first, so the names of the members
    // are seen before Monday hike replaces them.
    await jonas.page.getByRole('heading', { name: title, exact: true }).waitFor();
  }
  // Only admins may change this group.
  await choose(jonas.page, 'Settings');
  // The tab is awaited so that the missing Edit button is counted in settings that are drawn.
  await jonas.page.getByRole('tab', { name: 'Members' }).waitFor();
  expect(await jonas.page.getByRole('button', { name: 'Edit', exact: true }).count()).toBe(0);
  await back(jonas.page);

  const member = mara.page.getByRole('listitem').filter({ hasText: 'Jonas' });
  await member.getByRole('button').click();
  await mara.page.getByRole('button', { name: 'Make group admin' }).click();
  // This click waits for the word Admin in the row, so the removal begins only once the promotion
  // has arrived. It is an admin who gets removed.
  await member.filter({ hasText: 'Admin' }).click();
  await mara.page.getByRole('button', { name: 'Remove from Group' }).click();
  await mara.page.getByRole('button', { name: 'Remove', exact: true }).click();
  await member.filter({ hasText: 'Left' }).waitFor();
  await back(mara.page);
  await mara.page.getByText('Jonas left the conversation, removed by you').waitFor();

  await jonas.page.getByText('You are no longer in this group.').waitFor();
  await back(jonas.page);
  await jonas.page.getByRole('button', { name: 'Archived' }).click();
  await open(jonas.page, 'Monday hike');
  await message(jonas, 'We meet at nine').waitFor();
  expect(await jonas.page.getByPlaceholder(/^Message /).count()).toBe(0);
  // After a reload nothing can come from the memory of the page: the messages, the notice and the
  // state of his own message must all be there again.
  await jonas.page.reload();
  await jonas.page.getByText('You left the conversation, removed by Mara').waitFor();
  await jonas.page.getByRole('article', { name: /I bring the map.*(sent|delivered)/ }).waitFor();

  // Once they have seen enough of it, it goes from all their devices.
  const tablet = await world.enter('Jonas');
  // The second device must show the Archived button before the deletion. Otherwise its absence
  // later would prove nothing.
  await tablet.page.getByRole('button', { name: 'Archived' }).waitFor();
  await back(jonas.page);
  await jonas.page.getByRole('button', { name: 'Archived' }).click();
  await uncover(jonas.page, 'Monday hike', 'Delete');
  await jonas.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await jonas.page.getByText('No archived conversations').waitFor();
  await tablet.page.getByRole('button', { name: 'Archived' }).waitFor({ state: 'detached' });
  await jonas.page.reload();
  await jonas.page.getByText('No archived conversations').waitFor();
  // Mara still has the message: what Jonas deletes goes from his devices, not from hers.
  await message(mara, 'I bring the map').waitFor();
  expect([...mara.problems, ...jonas.problems]).toEqual([]);
});

test('strangers wait for an answer: one is accepted, another refused', { timeout: 120_000 }, async () => {
  // Mara asks the server directly here, without a page. She serves only to read the list of users,
  // from which the guests are taken.
  const phone = await signIn(world.server, 'mara@mivra.example', 'phone');
  const guests = async () =>
    ((await phone.ask('GET', '/api/users?limit=100')).body.data as { alias: string; access_role: string }[])
      .filter(({ access_role }) => access_role === 'guest')
      .map(({ alias }) => alias);
  const enter = async () => {
    // A guest's name isn't chosen here but found by comparing the guests before and after: with A
    // before and A, B after, it is B. That holds only while guests come one at a time, so each
    // enter is awaited before the next.
    const before = await guests();
    const person = await world.person();
    await person.page.getByRole('button', { name: 'Try the demo' }).click();
    await person.page.getByRole('tab', { name: 'Chats' }).waitFor();
    return { ...person, name: (await guests()).find((alias) => !before.includes(alias)) ?? '' };
  };
  const asked = await enter();
  for (const [answer, text] of Object.entries({ Accept: 'May I join you?', Reject: 'Buy my watches' })) {
    const stranger = await enter();
    await stranger.page.getByRole('button', { name: 'New message' }).click();
    await stranger.page.getByPlaceholder('Search your friend').fill(asked.name);
    await stranger.page.getByRole('button', { name: new RegExp(asked.name) }).click();
    await write(stranger.page, text);
    await open(asked.page, text);
    await asked.page.getByText(`Accept message request from ${stranger.name}?`).waitFor();
    await message(asked, text).waitFor();
    const call = stranger.page.getByRole('button', { name: 'Voice call' });
    // Until there is an answer, the stranger sees neither Online nor a call button. The same
    // locator for the call is awaited further down, once the request is accepted.
    expect([await stranger.page.getByText('Online').count(), await call.count()]).toEqual([0, 0]);
    // Nothing is offered that would tell the stranger of the look.
    await message(asked, text).click({ button: 'right' });
    // Entries without any text are left out, as the pattern needs at least one character. The list
    // is compared as a whole, so an added Reply or another order would fail.
    const offers = asked.page.getByRole('menuitem').filter({ hasText: /./ });
    expect(await offers.allInnerTexts()).toEqual(['Copy', 'Forward', 'Delete']);
    await asked.page.keyboard.press('Escape');
    await asked.page.getByRole('button', { name: answer }).click();
    if (answer === 'Accept') {
      await write(asked.page, 'With pleasure');
      await message(stranger, 'With pleasure').waitFor();
      await call.waitFor();
      // Only after the acceptance is the stranger's message awaited as read, and the other person
      // as Online.
      await stranger.page.getByRole('article', { name: /May I join you.*read/ }).waitFor();
      await stranger.page.getByText('Online', { exact: true }).waitFor();
      // Who isn't among the contacts can be blocked like everybody else, and is none afterwards.
      await asked.page.getByRole('heading', { name: stranger.name }).click();
      await asked.page.getByRole('button', { name: 'More' }).click();
      await asked.page.getByRole('button', { name: 'Block' }).click();
      await asked.page.getByRole('alertdialog').getByRole('button', { name: 'Block' }).click();
      // Blocking and unblocking are judged on the stranger's page, where Online must go and come
      // back without a reload.
      await stranger.page.getByText('Online', { exact: true }).waitFor({ state: 'detached' });
      await back(asked.page);
      await asked.page.getByText(`You have blocked ${stranger.name}.`).waitFor();
      await asked.page.getByRole('button', { name: 'Unblock' }).click();
      await stranger.page.getByText('Online', { exact: true }).waitFor();
      await asked.page.getByRole('heading', { name: stranger.name }).click();
      await asked.page.getByRole('button', { name: 'Save Contact' }).waitFor();
      await back(asked.page);
      // The first step back leaves the details, the second the chat. The next stranger's request
      // is opened from the list, so the page has to end there.
      await back(asked.page);
    } else {
      await asked.page.getByRole('button', { name: 'New message' }).waitFor();
      await expect.poll(() => asked.page.getByRole('button', { name: new RegExp(text) }).count()).toBe(0);
      await write(stranger.page, 'Last offer');
      // The stranger's page says sent as for any message. Only then is the count of rows worth
      // something, since before that the message might still be on its way.
      await stranger.page.getByRole('article', { name: /Last offer.*sent/ }).waitFor();
      expect(await asked.page.getByRole('button', { name: /Last offer/ }).count()).toBe(0);
    }
    expect(stranger.problems).toEqual([]);
  }
  expect(asked.problems).toEqual([]);
});
