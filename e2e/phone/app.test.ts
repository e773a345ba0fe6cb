import { setTimeout } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { PowerSyncManager } from '../../src/data/power-sync-manager';
import type { Phone } from './phone';
import { openPhones, pushOf, systems, write } from './phones';

describe.each(systems)('the app on %s', (os) => {
  let phones: Awaited<ReturnType<typeof openPhones>>;
  let mara: Phone;
  let jonas: Phone;
  beforeAll(async () => {
    phones = await openPhones(os);
    [mara, jonas] = await Promise.all([phones.enter('Mara', { hasPushes: true }), phones.enter('Jonas')]);
    await jonas.press('Mara');
  });
  afterAll(() => phones.close());

  it.runIf(os === 'android')('has its person still signed in when its window is made anew on the first day', async () => {
    await mara.closeWindow();
    mara.open();
    await mara.find('Jonas');
  });

  it('shows what came while nobody looked, and a pressed notification leads there', async () => {
    mara.show('background');
    await write(jonas, 'While you were away');
    mara.show('active');
    await mara.find('While you were away');

    const url = `mivra://conversations/${jonas.openConversation()}`;
    mara.pressNotification({ url });
    await mara.find('Message Jonas');
    mara = await phones.start({ storage: mara.end(), hasPushes: true, pressed: { url } });
    await mara.find('Message Jonas');
  });

  it.runIf(os === 'android')('follows the link that opened it once, also when its window is made anew', async () => {
    const link = `mivra://conversations/${jonas.openConversation()}`;
    mara = await phones.start({ storage: mara.end(), hasPushes: true, link });
    await mara.press('Back');
    await mara.closeWindow();
    mara.open();
    await mara.find('Jonas');
    await setTimeout(500);
    expect(mara.openConversation()).toBeUndefined();
    // Pressed again it leads there again.
    await mara.closeWindow();
    mara.open(link);
    await mara.find('Message Jonas');
  });

  it('says who wrote what while it is closed, without a line, and a press on that opens the chat', async () => {
    const storage = mara.end();
    const pushes: Record<string, string>[] = [];
    for (const text of ['Only the push knows', 'Of this too', 'And of this']) {
      await write(jonas, text);
      await jonas.find(new RegExp(`^You: ${text}, .*, sent$`));
      pushes.push(pushOf(jonas));
    }
    const [first = {}, second = {}, third = {}] = pushes;
    await phones.server.controls.stop();
    try {
      const woken = await phones.start({ storage, hasPushes: true, isWoken: true });
      for (const data of [first, second, first]) await woken.push(data);
      const [announced] = woken.notifications();
      expect(announced).toMatchObject({ title: '', lines: ['Jonas: Only the push knows', 'Jonas: Of this too'] });

      mara = await phones.start({ storage: woken.end(), hasPushes: true, opened: announced });
      await mara.find('Of this too');
      await expect.poll(mara.notifications).toEqual([]);

      await mara.press('Back');
      mara.show('background');
      // It leads there once.
      mara.show('active');
      await setTimeout(300);
      expect(mara.openConversation()).toBeUndefined();
      mara.show('background');
      await mara.push(third);
      const [next] = mara.notifications();
      expect(next?.lines).toEqual(['Jonas: And of this']);
      if (next) mara.openNotification(next);
      await mara.find('And of this');
      await mara.find('Message Jonas');
    } finally {
      await phones.server.controls.start();
    }
  });

  it('waits for room on a full phone, and says so', async () => {
    const manager = mara.module<{ PowerSyncManager: typeof PowerSyncManager }>('src/data/power-sync-manager.ts').PowerSyncManager;
    const allow = (pages: number) => manager.getInstance().executeRaw(`PRAGMA max_page_count = ${pages}`);
    // The database can't be made smaller than it is.
    await allow(1);
    await write(jonas, `There is no room for this${' at all'.repeat(5000)}`);
    await mara.answer('No room left on this device', 'OK');
    expect(mara.texts().join()).not.toContain('There is no room');
    await allow(1_000_000);
    await mara.find(/^There is no room/);
  });

  it('opens although calls fail, and waits for a phone that is still locked', async () => {
    let isLocked = true;
    const broken = os === 'ios' ? 'RNVoipPushNotificationManager' : 'CallForegroundService';
    mara = await phones.start({ storage: mara.end(), broken, isLocked: () => isLocked });
    await expect.poll(() => mara.problems.join()).toContain('The encrypted store failed');
    expect(mara.texts()).not.toContain('Sign in');
    isLocked = false;
    mara.show('active');
    await mara.press('Jonas');
    await mara.find('While you were away');
  });

  it('gives the history back after signing out and in, from the file that it was saved to', async () => {
    const pressAll = async (...names: string[]) => {
      for (const name of names) await mara.press(name);
    };
    await pressAll('Back', 'You', 'Settings', 'Data and storage', 'Cloud Backup & Storage', 'Export backup');
    await mara.answer('Export Backup', 'Export');
    await expect.poll(() => mara.saved()).toEqual(['db-export.zip']);
    await pressAll('Back', 'Back', 'Logout');
    await mara.answer('Confirm Logout', 'Logout');
    await phones.signIn(mara, 'Mara');
    await pressAll('You', 'Settings', 'Data and storage', 'Cloud Backup & Storage', 'Import backup');
    await mara.answer('Import Backup', 'Import');
    await mara.answer('Restore Complete', 'OK');
    await pressAll('Back', 'Back', 'Back', 'Chats', 'Jonas');
    await mara.find('While you were away');

    // Nobody else gets in before all of it is gone.
    await pressAll('Back', 'You', 'Settings', 'Logout');
    await mara.answer('Confirm Logout', 'Logout');
    await phones.signIn(mara, 'Amina');
  });
});
