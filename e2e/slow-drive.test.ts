/*
 * Plays one long story of two accounts that back up, change passphrases and restore over a drive
 * that can be slow, full or silent. The helpers each do one errand in the app and mostly wait for
 * its visible end, so the story reads as a sequence of what people do. The test steers the drive
 * between these steps: a delay for its answers, and a queue of mishaps for coming uploads. The
 * order matters, because later restores need the exact backups and passphrases left by earlier
 * steps.
 */
import { expect, test } from 'vitest';
import type { RunningServer } from '../server/start';
import { signIn } from '../server/test-person';
import { open, write } from './talk';
import { openWorld, type Person } from './world';

const SLOW_MS = 6000;
/** so long several answers of a slow drive may take together */
const PATIENCE = { timeout: 120_000 };

/**
 * Buttons of screens underneath may still be in the page, so the last match is taken. An exact
 * name applies to strings only; a pattern decides for itself what fits.
 */
const press = ({ page }: Person, name: string | RegExp) => page.getByRole('button', { name, exact: true }).last().click(PATIENCE);
const sees = ({ page }: Person, text: string | RegExp) => page.getByText(text).last().waitFor(PATIENCE);
const message = ({ page }: Person, text: string) => page.getByRole('article', { name: new RegExp(text) }).last();

async function setUpBackup(person: Person, passphrase: string) {
  await press(person, 'Set Up Backup');
  await sees(person, 'Create Backup Passphrase');
  // Each line break is typed as Enter: the first leads from the passphrase to its confirmation,
  // the second submits. The typing relies on the dialog having the focus.
  await person.page.keyboard.type(`${passphrase}\n${passphrase}\n`);
  await person.page.getByText('Create Backup Passphrase').waitFor({ state: 'detached', ...PATIENCE });
}
async function openBackups(person: Person) {
  await person.page.getByRole('tab', { name: 'You' }).click();
  // The last two names are patterns because the buttons carry more text than their titles.
  for (const name of ['Settings', /^Data and storage/, /^Cloud Backup & Storage/]) await press(person, name);
}
/**
 * Gives back the title of the closing dialog, so the caller decides whether failure or success was
 * due. The dialog must be gone before returning, or a second call right after could read the old
 * result.
 */
async function backUp(person: Person) {
  await press(person, 'Back Up Now');
  const end = person.page.getByText(/^Backup (Complete|Failed)$/);
  await end.waitFor(PATIENCE);
  const text = await end.textContent();
  await press(person, 'Close');
  await end.waitFor({ state: 'detached' });
  return text;
}
/**
 * Doesn't wait for an outcome, since one caller expects an error and another expects success.
 */
async function changePassphrase(person: Person, passphrase: string) {
  await press(person, 'Change Passphrase');
  await press(person, 'Change');
  await person.page.getByLabel('Passphrase', { exact: true }).fill(passphrase);
  await person.page.getByLabel('Confirm Passphrase').fill(passphrase);
  await press(person, 'Save');
}
async function restoreKeys(person: Person, passphrase: string) {
  await person.page.getByLabel('Backup Passphrase', { exact: true }).fill(passphrase, PATIENCE);
  await press(person, 'Restore Keys');
  await person.page.getByLabel('Backup Passphrase', { exact: true }).waitFor({ state: 'detached', ...PATIENCE });
}
async function signOut(person: Person) {
  await person.page.getByRole('tab', { name: 'You' }).click();
  await press(person, 'Settings');
  await press(person, 'Logout');
  await person.page.getByRole('alertdialog').getByRole('button', { name: 'Logout' }).click();
  await person.page.getByRole('button', { name: 'Sign in' }).waitFor();
}

/** The identities that the devices of each have published. */
async function identitiesOf(server: RunningServer, ...aliases: string[]): Promise<string[][]> {
  // Asks as a signed-in device of its own, apart from the browsers, so the answer is what the
  // server hands out and not what an app believes.
  const { ask } = await signIn(server, server.people[1]?.email, 'who-asks');
  const read = async (alias: string) => {
    const { id = '' } = server.people.find((person) => person.alias === alias) ?? {};
    const { devices } = (await ask('GET', `/api/users/${id}/devices`)).body;
    const bundles = await Promise.all(
      devices.map(({ deviceId }: { deviceId: string }) => ask('GET', `/api/keys/bundle/${id}/${encodeURIComponent(deviceId)}`)),
    );
    // Devices with the same identity count once: three devices with one shared key give a list of
    // one.
    return [...new Set(bundles.map(({ body }) => body.identityKey))];
  };
  return Promise.all(aliases.map(read));
}

test('with two accounts, three devices and a slow drive everybody gets their own keys and all of their history back', async () => {
  const world = await openWorld({ cloudBackup: true });
  const { drive } = world.server.controls;
  drive.isShared = true;
  try {
    // The phone has years of history, and its first backup finds no room.
    const [phone, jonas] = await Promise.all([world.enter('Mara'), world.enter('Jonas')]);
    await press(jonas, 'Skip for now');
    await setUpBackup(phone, 'cherry jam on toast');
    await open(phone.page, 'Jonas');
    await write(phone.page, 'Years ago we met at the lake');
    await open(jonas.page, 'Mara');
    await message(jonas, 'at the lake').waitFor();
    await press(phone, 'Back');
    await openBackups(phone);
    drive.uploads.push('full');
    // The two backups run one after the other. The mishap in the queue is used up by the first, so
    // the second goes through.
    expect([await backUp(phone), await backUp(phone)]).toEqual(['Backup Failed', 'Backup Complete']);

    // The person reads that the new passphrase failed: the answer to its upload got lost.
    drive.uploads.push('lost');
    await changePassphrase(phone, 'plum jam on toast');
    await sees(phone, /Failed to set passphrase/);
    await press(phone, 'OK');

    // The tablet writes before it has keys, and goes on without the history.
    drive.answersAfterMs = SLOW_MS;
    const tablet = await world.enter('Mara');
    await open(tablet.page, 'Jonas');
    await write(tablet.page, 'This is the tablet');
    // This is still the first passphrase, since the phone was told that its change had failed.
    await restoreKeys(tablet, 'cherry jam on toast');
    await message(jonas, 'This is the tablet').waitFor(PATIENCE);
    await sees(tablet, 'Restoring...');
    // The slow answers keep the restore going long enough to be cancelled. Jonas already has the
    // message by then, so sending didn't have to wait for the history.
    await press(tablet, 'Cancel');
    await press(tablet, 'Go on without them');
    drive.answersAfterMs = 0;
    await press(tablet, 'Back');
    await openBackups(tablet);
    // The tablet's backup is made before the next change of passphrase, under the one it was
    // opened with. That is why the new phone has to ask for it later.
    expect(await backUp(tablet)).toBe('Backup Complete');

    // The passphrase is changed on the phone, and the tablet hears of it.
    await changePassphrase(phone, 'quince jelly on rye');
    await sees(phone, 'Backup Enabled');
    await press(phone, 'OK');
    // Opening the address again restarts the app, which then finds that its passphrase no longer
    // fits and asks for the current one.
    await tablet.page.goto(world.address);
    await sees(tablet, 'Enter Your Current Backup Passphrase');
    await tablet.page.getByLabel('Backup Passphrase', { exact: true }).fill('quince jelly on rye');
    await press(tablet, 'Verify');
    await tablet.page.getByText('Enter Your Current Backup Passphrase').waitFor({ state: 'detached', ...PATIENCE });

    // The phone gets a second account.
    await phone.page.goto(world.address);
    await signOut(phone);
    // Amina uses the same browser context that Mara has just left, so leftovers of Mara's keys
    // would show in the comparison at the end.
    await world.signIn(phone.page, 'Amina');
    await setUpBackup(phone, 'lemon curd on scones');
    await open(phone.page, 'Mara');
    await write(phone.page, 'Amina was here');
    await open(tablet.page, 'Amina');
    await message(tablet, 'Amina was here').waitFor();
    await press(phone, 'Back');
    await openBackups(phone);
    expect(await backUp(phone)).toBe('Backup Complete');
    // With both devices closed, the new phone can't get anything from them and depends on the
    // server and the drive.
    for (const { context } of [phone, tablet]) await context.close();

    // Both come to a new phone. What the first one uploads there is never answered.
    drive.answersAfterMs = SLOW_MS;
    drive.uploads.push('unanswered');
    const next = await world.enter('Mara');
    await restoreKeys(next, 'quince jelly on rye');
    drive.answersAfterMs = 0;
    await sees(next, /It opens with the passphrase that was set there/);
    // The phone's backup opened with 'quince jelly on rye'; the tablet's still needs 'cherry jam
    // on toast'.
    await next.page.getByLabel('Passphrase', { exact: true }).fill('cherry jam on toast');
    await press(next, 'Submit');
    await sees(next, 'Restore Complete');
    await press(next, 'Close');
    await open(next.page, 'Jonas');
    // One text was written on the phone and the other on the tablet, so seeing both shows that the
    // two histories were brought together.
    for (const text of ['at the lake', 'This is the tablet']) await message(next, text).waitFor();
    await press(next, 'Back');
    await signOut(next);
    // Amina's restore follows on the same device, after Mara has signed out, and has to find her
    // own backup and not Mara's.
    await world.signIn(next.page, 'Amina');
    await restoreKeys(next, 'lemon curd on scones');
    await sees(next, 'Restore Complete');
    await press(next, 'Close');
    await open(next.page, 'Mara');
    await message(next, 'Amina was here').waitFor();

    const identities = await identitiesOf(world.server, 'Mara', 'Amina');
    // Mara was on three devices and Amina on two, yet each may have published just one identity. A
    // restore that made new keys would give a second one.
    expect(identities.map((keys) => keys.length)).toEqual([1, 1]);
    expect(identities[0]).not.toEqual(identities[1]);
    expect([...jonas.problems, ...next.problems]).toEqual([]);
  } finally {
    await world.close();
  }
}, 600_000);
