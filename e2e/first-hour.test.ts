/*
 * One person goes through the app with nothing but keys, while Jonas answers from a second page
 * that may use the mouse. A step either moves the focus by key presses until it is where it should
 * be, or waits for the app to put it there by itself. On the way each new view is examined for
 * barriers, which are gathered and judged together at the end. Each step starts from the focus the
 * one before it left, so none can be moved or dropped alone.
 */
import { expect, test } from 'vitest';
import { barriers } from './barriers';
import { open, write } from './talk';
import { openWorld } from './world';

test('the first hour by keyboard alone: sign in, write, answer, react, delete, make a group, call, sign out', async () => {
  const world = await openWorld();
  try {
    const jonas = await world.enter('Jonas');
    const { page, problems } = await world.person({ viewport: { width: 1100, height: 760 } });
    const keys = page.keyboard;
    // Describes the focus as role and name, such as "button Sign in". An element without a role
    // attribute shows its tag name instead, and the name is the first of label, placeholder and
    // text that isn't empty.
    const focused = () =>
      page.evaluate(() => {
        const { activeElement: now } = document;
        if (now === document.body) return '';
        return `${now?.role || now?.tagName} ${now?.getAttribute('aria-label') || now?.getAttribute('placeholder') || now?.textContent}`;
      });
    // Presses nothing: here the app itself has to move the focus.
    const reach = (what: RegExp) => expect.poll(focused).toMatch(what);
    /** Presses a key until the focus is there, as somebody would who listens: no faster than a question takes to leave. */
    async function go(what: RegExp, key = 'Tab', most = 60) {
      // The focus is read before each press, so a target already reached costs no key. After 60
      // presses, unless told otherwise, the loop ends and the check below shows where the focus
      // got stuck.
      for (let presses = 0; presses < most && !what.test(await focused()); presses++) await keys.press(key, { delay: 30 });
      expect(await focused()).toMatch(what);
    }
    const press = async (what: RegExp, key?: string) => {
      await go(what, key);
      await keys.press('Enter');
    };
    const found: string[] = [];
    const seen = async (name: string) => found.push(...(await barriers(page)).map((one) => `${name}, ${one}`));

    await page.getByRole('button', { name: 'Sign in' }).waitFor();
    await seen('start');
    await press(/button Sign in/);
    await reach(/Email/);
    await seen('sign-in');
    const account = world.server.people.find(({ alias }) => alias === 'Mara');
    await keys.type(account?.email ?? '');
    await keys.press('Tab');
    // The line break is typed as Enter and sends the form.
    await keys.type(`${account?.password}\n`);
    await page.getByRole('tab', { name: 'Chats' }).waitFor();
    await page.getByRole('button', { name: /Jonas/ }).waitFor();
    await seen('chats');

    // The list is one stop; whoever opens a chat there writes at once.
    await go(/^button .*(Jonas|Amina|Sunday)/);
    await press(/Jonas/, 'ArrowDown');
    await reach(/Message Jonas/);
    await keys.type('Are you coming on Sunday?\n');
    await page.getByRole('article', { name: /Are you coming/ }).waitFor();
    await open(jonas.page, 'Mara');
    await write(jonas.page, 'Only if the sun comes too');
    await page.getByRole('article', { name: /Only if the sun/ }).waitFor();
    await seen('a chat');

    const toMessage = async (what: RegExp) => {
      // Shift+Tab leads from the field back to the feed, the up arrow to the message, and Enter
      // opens its menu, where Copy must have the focus.
      await go(/^feed/, 'Shift+Tab');
      await press(what, 'ArrowUp');
      await reach(/menuitem Copy/);
    };
    await toMessage(/^article.*Only if the sun/);
    await seen('what can be done with a message');
    await press(/menuitem Reply/, 'ArrowDown');
    await reach(/Message Jonas/);
    await keys.type('It has promised\n');
    await page.getByRole('article', { name: /It has promised/ }).waitFor();
    await toMessage(/^article.*Only if the sun/);
    await press(/React with/, 'ArrowDown');
    await jonas.page.getByRole('button', { name: /^\S+ 1$/ }).waitFor();
    await toMessage(/^article.*It has promised/);
    await press(/menuitem Delete/, 'ArrowDown');
    // The question opens on Cancel, so an Enter pressed too soon deletes nothing.
    await reach(/Cancel/);
    await seen('a question');
    await press(/Delete for everyone/);
    await jonas.page.getByText('This message was deleted').waitFor();

    await press(/New message/, 'Shift+Tab');
    await press(/New Group/);
    await go(/checkbox.*Jonas/);
    await keys.press('Space');
    await seen('members');
    await press(/Next/);
    await go(/Group name/);
    await keys.type('Sunday');
    await seen('a new group');
    await press(/Create/);
    await reach(/Message Sunday/);

    await press(/Voice call/, 'Shift+Tab');
    await page.getByRole('button', { name: 'Hang up' }).waitFor();
    await seen('a call');
    await press(/Hang up/);
    // After hanging up, the focus must be back on the button that began the call, from where the
    // next steps go on.
    await reach(/Voice call/);

    await press(/^tab.*You/, 'Shift+Tab');
    await press(/Settings/);
    await seen('settings');
    await press(/Logout/);
    await reach(/Cancel/);
    await seen('the last question');
    await press(/Log ?out/);
    await page.getByRole('button', { name: 'Sign in' }).waitFor();
    expect(found).toEqual([]);
    expect(problems).toEqual([]);
  } finally {
    await world.close();
  }
}, 180_000);
