import { signInAsGuest, signInWithPassword } from '@/api/session/auth-requests';
import { storeUserSession } from '@/api/session/session';
import { onDevice } from '@/platform/app/on-device.node';
import type { RunningServer } from '../server/start';
import { openDatabase } from './open-database';

/** One of several devices in a test's process, each with a key store, a session and a database of its own. Without an address, a guest's. */
export async function signedInDevice(server: RunningServer, email: string | undefined, deviceId: string) {
  const person = server.people.find((known) => known.email === email);
  if (email && !person) throw new Error(`nobody has the address ${email}`);
  const on = <Result>(task: () => Result) => onDevice(deviceId, task);
  const session = await on(() => (person ? signInWithPassword(person.email, person.password) : signInAsGuest()));
  await on(() => storeUserSession(session));
  return { userId: session.user._id, deviceId, on, ...(await openDatabase()) };
}

export type SignedInDevice = Awaited<ReturnType<typeof signedInDevice>>;
