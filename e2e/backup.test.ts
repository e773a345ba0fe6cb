/*
 * Follows a cloud backup through two tests, each in a world of its own that is closed in any case.
 * In the first Mara backs up, changes her passphrase and loses her device; a new sign-in has to
 * bring the history back, with what was edited and without what was deleted meanwhile, and then
 * outlast a restore that is cut off. In the second two windows of one sign-in share a single
 * automatic backup. Two passphrases are in play: the backup of the messages keeps the one it was
 * made with, while the later one restores the keys.
 */
import { expect, test } from 'vitest';
import { open, write } from './talk';
import { openWorld, type Person } from './world';

const PASSPHRASE = 'cherry jam on toast';
const LATER_PASSPHRASE = 'quince jelly on rye';

const press = ({ page }: Person, name: string | RegExp) => page.getByRole('button', { name, exact: true }).last().click();
/**
 * Part of a text is enough here, so 'blue pot' finds the whole sentence about the key.
 */
const message = ({ page }: Person, text: string) => page.getByRole('article', { name: new RegExp(text) }).last();
const back = (person: Person) => press(person, 'Back');
async function setUpBackup(person: Person) {
  await press(person, 'Set Up Backup');
  await person.page.getByText('Create Backup Passphrase').waitFor();
  // Each line break is an Enter, so the passphrase is given and then confirmed. Nothing is
  // clicked: the keys go to whatever has the focus, which must therefore be the field.
  await person.page.keyboard.type(`${PASSPHRASE}\n${PASSPHRASE}\n`);
  await person.page.getByText('Create Backup Passphrase').waitFor({ state: 'detached' });
}
async function openBackups(person: Person) {
  await person.page.getByRole('tab', { name: 'You' }).click();
  for (const name of ['Settings', /^Data and storage/, /^Cloud Backup & Storage/]) await press(person, name);
}

test('the phone is lost, and the history comes back with the passphrase', async () => {
  const world = await openWorld({ cloudBackup: true });
  try {
    const [mara, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    await press(jonas, 'Skip for now');
    await setUpBackup(mara);

    await open(mara.page, 'Jonas');
    await write(mara.page, 'The key lies under the blue pot');
    await open(jonas.page, 'Mara');
    await message(jonas, 'blue pot').waitFor();
    await write(jonas.page, 'And the cat is fed');
    await write(jonas.page, 'Forget this');
    // Mara has to have this before she backs up, or its later absence would prove nothing.
    await message(mara, 'Forget this').waitFor();
    await back(mara);

    await openBackups(mara);
    const automatic = mara.page.getByRole('switch', { name: 'Auto Backup' });
    // Off and on again, so the switch ends as it began.
    for (const isOn of [false, true]) {
      await automatic.click();
      await expect.poll(() => automatic.getAttribute('aria-checked')).toBe(String(isOn));
    }
    await press(mara, 'Back Up Now');
    await mara.page.getByText('Backup Complete', { exact: true }).waitFor();
    await press(mara, 'Close');
    // The backup still wants the former one.
    await press(mara, 'Change Passphrase');
    await press(mara, 'Change');
    await mara.page.getByLabel('Passphrase', { exact: true }).fill(LATER_PASSPHRASE);
    await mara.page.getByLabel('Confirm Passphrase').fill(LATER_PASSPHRASE);
    await press(mara, 'Save');
    await mara.page.getByText('Backup Enabled', { exact: true }).waitFor();
    // From here Mara has no device, so the deletion and the edit that Jonas makes next can't reach
    // her before the new sign-in.
    await mara.context.close();
    await message(jonas, 'Forget this').click({ button: 'right' });
    await jonas.page.getByRole('menuitem', { name: 'Delete', exact: true }).click();
    await press(jonas, 'Delete for everyone');
    await message(jonas, 'Forget this').waitFor({ state: 'detached' });
    await message(jonas, 'cat is fed').click({ button: 'right' });
    await jonas.page.getByRole('menuitem', { name: 'Edit', exact: true }).click();
    await jonas.page.getByPlaceholder('Message Mara').fill('And the dog is fed');
    await jonas.page.keyboard.press('Enter');
    await message(jonas, 'dog is fed').waitFor();

    const phone = await world.enter('Mara');
    // A passphrase that was never set is refused first; then the later one opens the keys.
    await phone.page.getByLabel('Backup Passphrase').fill('plum jam on toast');
    await press(phone, 'Restore Keys');
    await phone.page.getByText('Check your passphrase').waitFor();
    await phone.page.getByLabel('Backup Passphrase').fill(LATER_PASSPHRASE);
    await phone.page.keyboard.press('Enter');
    await phone.page.getByText(/This backup was made with Chrome on .+ It opens with the passphrase that was set there/).waitFor();
    // What was interrupted, or put off, is offered again. Until then the chats say where their messages are.
    await phone.page.reload();
    await phone.page.getByText(/It holds your messages up to/).waitFor();
    await press(phone, 'Cancel');
    await press(phone, 'Later');
    await open(phone.page, 'Jonas');
    await phone.page.getByRole('link', { name: 'Older messages are in your backup.' }).click();
    await phone.page.getByRole('button', { name: 'Restore from Cloud' }).waitFor();
    await phone.page.goto(world.address);
    await phone.page.getByText(/It holds your messages up to/).waitFor();
    // The messages were backed up before the change, so the former passphrase is needed here.
    await phone.page.getByLabel('Passphrase', { exact: true }).fill(PASSPHRASE);
    await press(phone, 'Submit');
    await phone.page.getByText('Restore Complete', { exact: true }).waitFor();
    await press(phone, 'Close');
    await open(phone.page, 'Jonas');
    for (const text of ['blue pot', 'dog is fed']) await message(phone, text).waitFor();
    // The edit, made after the deletion, is already shown at this point, so 'Forget this' isn't
    // just waiting to be removed.
    expect(await message(phone, 'Forget this').count()).toBe(0);

    await write(phone.page, 'I have a new phone');
    await message(jonas, 'new phone').waitFor();
    await write(jonas.page, 'Welcome back');
    await message(phone, 'Welcome back').waitFor();

    // The app ends in the middle of another restore: nothing is half replaced.
    await back(phone);
    await openBackups(phone);
    await press(phone, 'Restore from Cloud');
    await press(phone, /Latest/);
    await phone.page.getByLabel('Passphrase', { exact: true }).fill(LATER_PASSPHRASE);
    await press(phone, 'Submit');
    await phone.page
      .getByRole('alert')
      .getByText(/wrong passphrase/)
      .waitFor();
    // The keyboard is where it is needed.
    await phone.page.keyboard.type(PASSPHRASE);
    // As soon as the page says that it replaces the database it is made to load anew, which breaks
    // the restore off in the middle of that step.
    await phone.page.evaluate(() => {
      const end = () => document.body.textContent.includes('Replacing database') && location.replace('/');
      new MutationObserver(end).observe(document.body, { subtree: true, childList: true, characterData: true });
    });
    // So small a backup is in its place before the sheet that tells of it is up.
    await phone.page.route(/mivra-backup/, async (route) => {
      await new Promise((go) => setTimeout(go, 700));
      await route.continue();
    });
    // The load is awaited from before the press, as it could otherwise be over before anybody
    // listens.
    await Promise.all([phone.page.waitForEvent('load'), press(phone, 'Submit')]);
    // Requests that are still held may belong to the page that is gone, and their errors don't
    // count.
    await phone.page.unrouteAll({ behavior: 'ignoreErrors' });
    await open(phone.page, 'Jonas');
    // 'Welcome back' is younger than the backup, so the chat has to show more than the backup
    // held.
    for (const text of ['blue pot', 'Welcome back']) await message(phone, text).waitFor();
    expect([...jonas.problems, ...phone.problems]).toEqual([]);
  } finally {
    await world.close();
  }
}, 240_000);

test('of two windows one makes the automatic backup, and both know of it', async () => {
  const world = await openWorld({ cloudBackup: true });
  try {
    const mara = await world.enter('Mara');
    await setUpBackup(mara);
    // The clock is set up for the whole context, so both windows, loaded afterwards, follow it.
    await mara.context.clock.install();
    const other = { ...mara, page: await mara.context.newPage() };
    const uploads: string[] = [];
    // Listens on the context, so uploads of either window are counted.
    mara.context.on('request', (request) => {
      if (request.method() === 'PUT' && request.url().includes('mivra-backup')) uploads.push(request.url());
    });
    for (const window of [mara, other]) {
      await window.page.goto(world.address);
      await openBackups(window);
      await window.page.getByRole('switch', { name: 'Auto Backup', checked: true }).waitFor();
    }
    expect(await other.page.getByText('Last Backup').count()).toBe(0);
    // Three minutes, as the form is minutes and seconds. Both windows pass the same time, yet only
    // one upload is allowed.
    await mara.context.clock.fastForward('03:00');
    for (const { page } of [mara, other]) await page.getByText('Last Backup').waitFor();
    expect(uploads).toHaveLength(1);

    // Without it the next one is due again.
    await press(mara, 'Restore from Cloud');
    // The arrow key brings out the Delete button of the entry; the deletion is then confirmed in a
    // dialog.
    await mara.page.getByRole('button', { name: /Latest/ }).press('ArrowLeft');
    await mara.page.getByRole('button', { name: 'Delete' }).click();
    await mara.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
    await mara.page.getByText('Backup deleted successfully').waitFor();
    await mara.page.getByText('Last Backup').waitFor({ state: 'detached' });
    await mara.page.getByText('Cloud Backup (Mivra’s server)').waitFor();
  } finally {
    await world.close();
  }
}, 120_000);
