import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { useToken } from './auth-token';
import { forgetPerson } from './last-person';
import { isClearingOwed, oweClearing, settleOwedClearing } from './personal-data';
import { removeUserSession } from './session';

const { removeToken } = useToken();

const empty = () => void settleOwedClearing().catch((failure) => log.error('The device is emptied at the next start:', failure));

/** The session can't be used any more. What the person has on this device stays, for their next sign-in. */
export async function dropSession() {
  await removeUserSession();
  events.emit('token', null);
}

/**
 * Signs out on this device, whatever the server says. The sign-in screen comes at once; the device is emptied behind it, and only then
 * somebody signs in.
 */
export async function performLocalLogout() {
  // Before anybody hears of it: other windows start anew, and must find nobody signed in.
  await Promise.all([oweClearing(), forgetPerson().catch((failure) => log.error('Whose chats were here is still known:', failure))]);
  await removeUserSession();
  await removeToken();
  empty();
}

/** Comes before anybody's session is read: the app may have ended in the middle of a sign-out. */
export async function resumeLogout() {
  if (!(await isClearingOwed())) return;
  await removeUserSession();
  empty();
}
