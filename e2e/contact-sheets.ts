import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { barriers } from './barriers';
import { type Made, makeFile, makePhoto } from './made-files';
import { open, write } from './talk';
import { openWorld } from './world';

/**
 * All screens on a few pictures, to be looked at before and after a change of their looks:
 * phone and wide window, light above dark. Says what would keep a screen reader out. From the exported web build:
 * npx tsx e2e/contact-sheets.ts FOLDER [words that the names of the wanted screens hold]
 */
const [folder = 'contact-sheets', ...wanted] = process.argv.slice(2);
const FORMS = [
  { form: 'phone', viewport: { width: 390, height: 780 }, columns: 6, width: 300 },
  { form: 'wide', viewport: { width: 1280, height: 800 }, columns: 3, width: 620 },
];

async function attach(page: Page, option: string, mimeType: string, files: Made[]) {
  await press('Add attachment')(page);
  const chooser = page.waitForEvent('filechooser');
  await press(option)(page);
  await (await chooser).setFiles(files.map((file) => ({ ...file, mimeType })));
  await page
    .getByRole('button', { name: 'Remove' })
    .nth(files.length - 1)
    .waitFor();
}

type Go = (page: Page) => Promise<unknown>;
const press =
  (...names: (string | RegExp)[]): Go =>
  async (page) => {
    for (const name of names) await page.getByRole('button', { name }).filter({ visible: true }).last().click();
  };
const choose =
  (button: string | RegExp, item: string): Go =>
  async (page) => {
    await press(button)(page);
    await page.getByRole('menuitem', { name: item }).click();
  };
const chat = (name: string, ...then: Go[]): Go[] => [(page) => open(page, name), ...then];

async function main() {
  const world = await openWorld({ cloudBackup: true });
  const pictures = new Map<string, { name: string; picture: string }[]>();
  try {
    const canvas = (await world.person()).page;
    const [guest, visitor] = [(await world.person()).page, (await world.person()).page];
    const [mara, jonas, amina, laptop, other] = await Promise.all(
      ['Mara', 'Jonas', 'Amina', 'Mara', 'Amina'].map(async (name) => (await world.enter(name)).page),
    );
    if (!mara || !jonas || !amina || !laptop || !other) throw new Error('somebody is missing');
    for (const page of [mara, jonas, laptop]) {
      const skip = page.getByRole('button', { name: 'Skip for now' });
      await page.addLocatorHandler(skip, () => skip.click());
      await skip.click({ timeout: 15_000 }).catch(() => {});
    }
    await open(jonas, 'Mara');
    await write(jonas, 'Are you coming on Sunday?', 'There is a bakery on the way. It opens at eight.');
    await open(mara, 'Jonas');
    await mara.getByRole('article', { name: /opens at eight/ }).waitFor();
    await write(mara, 'Yes! I take the early train, the one at 7:42.', 'See https://mivra.example for the map');
    await attach(mara, 'Select Photos & Videos', 'image/jpeg', [await makePhoto(mara, 1), await makePhoto(mara, 2)]);
    await write(mara, 'The lake');
    await attach(mara, 'Select Files', 'application/pdf', [makeFile('notes.pdf', 40_000)]);
    await write(mara, 'and the notes');
    await mara.waitForTimeout(1500);

    for (const page of [mara, laptop]) page.setDefaultTimeout(15_000);
    /** Each form has windows of its own: these for the phone, those for the wide one. */
    const wide = new Map([
      [mara, laptop],
      [guest, visitor],
      [amina, other],
    ]);
    const at = (path: string, ...then: Go[]): Go[] => [(page) => page.goto(`${world.address}/${path}`), ...then];
    const screens: Record<string, { page?: Page; steps: Go[] }> = {
      landing: { page: guest, steps: [] },
      'sign-in': { page: guest, steps: [press('Sign in')] },
      'key-backup': { page: amina, steps: [(page) => page.getByText('Skip for now').waitFor()] },
      'key-passphrase': { page: amina, steps: [press('Set Up Backup')] },
      home: { steps: [] },
      'home-search': { steps: [(page) => page.getByPlaceholder('Search').fill('train')] },
      you: { steps: [(page) => page.getByRole('tab', { name: 'You' }).click()] },
      conversation: { steps: chat('Jonas') },
      'conversation-writing': { steps: chat('Jonas', (page) => page.getByPlaceholder(/^Message /).fill('I’ll bring the map')) },
      'conversation-menu': { steps: chat('Jonas', press('Chat options')) },
      'conversation-attach': { steps: chat('Jonas', press('Add attachment')) },
      'conversation-emoji': { steps: chat('Jonas', press('Emojis and GIFs')) },
      'safety-number': { steps: chat('Jonas', choose('Chat options', 'Verify Safety Number')) },
      'message-menu': {
        steps: chat('Jonas', async (page) => {
          await page.getByRole('article', { name: /early train/ }).focus();
          await page.keyboard.press('Enter');
        }),
      },
      'leave-question': { steps: chat('Sunday hike', choose('Chat options', 'Leave Chat')) },
      'group-info': { steps: chat('Sunday hike', choose('Chat options', 'Settings')) },
      'group-edit': { steps: chat('Sunday hike', choose('Chat options', 'Settings'), press('Edit')) },
      'group-permissions': { steps: chat('Sunday hike', choose('Chat options', 'Settings'), press('Group Settings')) },
      'group-add': { steps: chat('Sunday hike', choose('Chat options', 'Settings'), press('Add Members')) },
      'person-info': { steps: chat('Jonas', choose('Chat options', 'Settings')) },
      forward: {
        steps: chat(
          'Jonas',
          (page) => page.getByRole('article', { name: /early train/ }).click({ button: 'right' }),
          (page) => page.getByRole('menuitem', { name: 'Forward' }).click(),
          (page) => page.getByRole('checkbox', { name: 'Amina' }).click(),
        ),
      },
      picture: {
        steps: chat('Jonas', async (page) => {
          const message = page.getByRole('article', { name: /The lake/ });
          const download = message.getByRole('button', { name: 'Download' });
          // Only the device that sent it has it already.
          await download.click({ timeout: 2000 }).catch(() => {});
          await download.waitFor({ state: 'detached' });
          await message.getByRole('button', { name: 'Photo' }).first().click();
        }),
      },
      archived: { steps: at('archivedConversationsScreen') },
      'new-message': { steps: at('add-conversation') },
      'new-group': { steps: at('add-conversation', press('New Group')) },
      'new-group-settings': {
        steps: at('add-conversation', press('New Group'), (page) => page.getByRole('checkbox', { name: 'Jonas' }).click(), press('Next')),
      },
      'new-group-permissions': {
        steps: at(
          'add-conversation',
          press('New Group'),
          (page) => page.getByRole('checkbox', { name: 'Jonas' }).click(),
          press('Next', 'Group Settings'),
        ),
      },
      invite: { steps: at('add-conversation', press('Add a friend')) },
      share: { steps: at('share') },
      settings: { steps: at('settingsScreen') },
      appearance: { steps: at('settingsScreen', (page) => page.getByText('Appearance', { exact: true }).last().click()) },
      logout: { steps: at('settingsScreen', press('Logout')) },
      'account-settings': { steps: at('accountSettingsScreen') },
      privacy: { steps: at('privacySettingsScreen') },
      'last-seen': { steps: at('lastSeenScreen') },
      'data-settings': { steps: at('dataSettingsScreen') },
      devices: { steps: at('deviceSyncScreen') },
      storage: { steps: at('storage-data') },
      'storage-create': { steps: at('storage-data', press('Back Up Now')) },
      'edit-profile': { steps: at('editProfileScreen') },
      birthday: { steps: at('editBirthdayScreen') },
      banner: { steps: at('profileBannerScreen') },
      account: { steps: at('account') },
      status: { steps: at('status') },
      'qr-code': { steps: at('my-qr-code') },
    };

    const photograph = async ({ form, viewport, width }: (typeof FORMS)[number]) => {
      for (const [name, { page: own = mara, steps }] of Object.entries(screens)) {
        if (wanted.length && !wanted.some((word) => name.includes(word))) continue;
        const page = (form === 'wide' && wide.get(own)) || own;
        // On a busy machine one screen may come too late: the others are photographed all the same.
        const complain = (failure: unknown) => console.error(`${form} ${name}: ${String(failure).split('\n').slice(0, 4).join(' ')}`);
        try {
          await page.setViewportSize(viewport);
          await page.emulateMedia({ colorScheme: 'light' });
          await page.goto(world.address);
          await page.waitForTimeout(700);
          for (const step of steps) await step(page);
        } catch (failure) {
          complain(failure);
        }
        try {
          for (const barrier of await barriers(page)) console.error(`${form} ${name}: ${barrier}`);
          // What lies under the mouse looks different.
          await page.mouse.move(viewport.width / 2, 1);
          for (const colorScheme of ['light', 'dark'] as const) {
            await page.emulateMedia({ colorScheme });
            await page.waitForTimeout(colorScheme === 'light' ? 700 : 250);
            const picture = (await page.screenshot()).toString('base64');
            const rows = pictures.get(`${form}-${colorScheme}`) ?? [];
            rows.push({
              name,
              picture: `<figure style="width:${width}px"><img src="data:image/png;base64,${picture}"><figcaption>${name}`,
            });
            pictures.set(`${form}-${colorScheme}`, rows);
          }
        } catch (failure) {
          complain(failure);
        }
      }
    };
    await Promise.all(FORMS.map(photograph));

    await rm(folder, { recursive: true, force: true });
    await mkdir(folder, { recursive: true });
    for (const { form, columns, width } of FORMS) {
      const perSheet = form === 'phone' ? columns : columns * 2;
      const light = pictures.get(`${form}-light`) ?? [];
      const dark = pictures.get(`${form}-dark`) ?? [];
      await canvas.setViewportSize({ width: columns * (width + 12) + 12, height: 600 });
      for (let from = 0; from < light.length; from += perSheet) {
        const part = (all: typeof light) => all.slice(from, from + perSheet).map(({ picture }) => picture);
        await canvas.setContent(`<style>
          body { margin: 0; padding: 6px; display: flex; flex-wrap: wrap; font: 14px sans-serif; background: #b8c0cc }
          figure { margin: 6px } img { width: 100%; display: block } </style>${[...part(light), ...part(dark)].join('</figure>')}`);
        await writeFile(
          join(folder, `${form}-${String(from / perSheet + 1).padStart(2, '0')}.png`),
          await canvas.screenshot({ fullPage: true }),
        );
      }
    }
  } finally {
    await world.close();
  }
}

void main();
