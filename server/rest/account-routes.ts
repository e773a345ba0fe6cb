/*
 * Builds the routes for signing in by password or as a guest, for refreshing a token and for
 * signing out. Both ways of signing in end in the same helper, which opens a session for the
 * device and returns it with the person's own record. Signing out closes the session, clears what
 * could still ring or notify the device, and then calls back so that the rest of the server can
 * react.
 */
import { randomInt, randomUUID } from 'node:crypto';
import { DEMO_PEOPLE } from '../accounts/demo-people';
import { hashPassword, isPassword } from '../accounts/passwords';
import { addContact, createAccount, type User } from '../accounts/people';
import type { Sessions } from '../accounts/sessions';
import type { Store } from '../store/store';
import { type Caller, publicRoute, type Route, route } from './http';
import { optionalText, requiredId, requiredText } from './input';
import { badRequest, Refusal } from './refusal';

/**
 * Twelve colours and twelve animals give 144 plain aliases; beyond those a number is needed.
 */
const COLOURS = ['Amber', 'Silver', 'Scarlet', 'Hazel', 'Indigo', 'Olive', 'Coral', 'Ivory', 'Copper', 'Azure', 'Jade', 'Violet'];
const ANIMALS = ['Otter', 'Heron', 'Marten', 'Lynx', 'Puffin', 'Badger', 'Swift', 'Hare', 'Wren', 'Seal', 'Falcon', 'Fox'];

/** A name that nobody has yet, such as Silver Otter. */
function guestName(store: Store) {
  const pick = (words: string[]) => words[randomInt(words.length)] ?? '';
  // The first five tries stay plain, such as SilverOtter. From the sixth on, a number from 10 to
  // 999,999 is added, such as SilverOtter4821, so the loop still finds a name when the plain ones
  // are taken. The first and last name never carry the number.
  for (let attempt = 0; ; attempt++) {
    const [firstName, lastName] = [pick(COLOURS), pick(ANIMALS)];
    const alias = `${firstName}${lastName}${attempt < 5 ? '' : randomInt(10, 1_000_000)}`;
    // The alias is checked here but not reserved, so the account has to be created in the same
    // transaction.
    if (!store.get('SELECT 1 FROM users WHERE alias = ?', alias)) return { alias, firstName, lastName };
  }
}

/** A guest has a name of their own and knows the demo people, who know the guest in turn. */
function createGuest(store: Store) {
  const id = createAccount(store, { ...guestName(store), email: null, passwordHash: null, role: 'guest' });
  for (const { email } of DEMO_PEOPLE) {
    const friend = store.get<{ id: string }>('SELECT id FROM users WHERE email = ?', email);
    // A demo account missing from the database is passed over, so guests can still get in.
    if (!friend) continue;
    addContact(store, id, friend.id);
    addContact(store, friend.id, id);
  }
  return id;
}

/** The signed-in person's own record, in the client's field names. */
function ownRecord(store: Store, userId: string) {
  const user = store.get<User>('SELECT * FROM users WHERE id = ?', userId);
  // Reached when a session outlives its account.
  if (!user) throw new Refusal(401, 'This account no longer exists.');
  const devices = store.all<{ device_id: string }>('SELECT DISTINCT device_id FROM sessions WHERE user_id = ?', userId);
  return {
    _id: user.id,
    alias: user.alias,
    firstName: user.first_name,
    lastName: user.last_name,
    email: user.email ?? '',
    phone: user.phone,
    profilePicture: user.profile_picture,
    dateOfBirth: user.date_of_birth ?? '',
    gender: user.gender,
    accessRole: user.access_role,
    deviceIds: devices.map((device) => device.device_id),
    notificationPreferences: [],
  };
}

export async function accountRoutes(store: Store, sessions: Sessions, onSignOut: (caller: Caller) => void): Promise<Route[]> {
  // An unknown address costs as much time as a wrong password, and so doesn't tell who has an account.
  const nobody = await hashPassword(randomUUID());

  // The order counts: the session is opened before ownRecord reads the device ids from the
  // sessions table.
  const signIn = (userId: string, deviceId: string) => ({ ...sessions.open(userId, deviceId), user: ownRecord(store, userId) });

  return [
    publicRoute('POST', '/api/public/auth/login', async ({ body }) => {
      const { email, password } = body;
      if (typeof email !== 'string' || typeof password !== 'string' || !email.trim() || !password)
        throw badRequest('Please enter your e-mail address and password.');
      const deviceId = requiredId(body, 'deviceId');
      const user = store.get<User>('SELECT * FROM users WHERE email = ?', email.trim());
      // Has to run before the check for a missing user; returning in between would bring back the
      // difference in time.
      const matches = await isPassword(password, user?.password_hash ?? nobody);
      if (!user || !matches) throw new Refusal(401, 'Wrong e-mail address or password.');
      return signIn(user.id, deviceId);
    }),
    publicRoute('POST', '/api/public/auth/guest', ({ body }) => {
      const deviceId = requiredId(body, 'deviceId');
      // If a step fails, no half-made guest without contacts stays behind. The session is opened
      // only once the account is complete.
      return signIn(
        store.atomically(() => createGuest(store)),
        deviceId,
      );
    }),
    publicRoute('POST', '/api/public/auth/refresh', ({ body }) => ({ token: sessions.refresh(requiredText(body, 'refreshToken')) })),
    route('POST', '/api/auth/logout', ({ caller, body }) => {
      // Comes first, so the session is closed even if one of the later steps fails.
      sessions.close(caller.sessionId);
      // Nobody is to be called or notified on a device that they left.
      store.run(
        'UPDATE devices SET voip_token = NULL, voip_platform = NULL, voip_token_updated_at = NULL WHERE user_id = ? AND device_id = ?',
        caller.userId,
        caller.deviceId,
      );
      // The condition on user_id keeps people from removing a push token that is registered to
      // somebody else.
      store.run('DELETE FROM push_tokens WHERE token = ? AND user_id = ?', optionalText(body, 'fcmToken'), caller.userId);
      onSignOut(caller);
      return { success: true };
    }),
  ];
}
