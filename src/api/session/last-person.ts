import { isGuest, type UserData } from '@/chat/user-data';
import { fullName } from '@/data/people/full-name';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { keyValue } from '@/platform/storage/key-value';

const KEY = 'mivra-last-person';

/** Whose chats are on this device: the person who is signed in, or whose session has ended without a sign-out. */
export type LastPerson = { id: string; name: string; email: string; isGuest: boolean };

export async function lastPerson(): Promise<LastPerson | null> {
  const text = await keyValue.read(KEY);
  return text ? (JSON.parse(text) as LastPerson) : null;
}

export function rememberPerson(user: UserData) {
  const { _id: id, alias, email } = user;
  const name = fullName(user) || alias;
  return keyValue.write(KEY, JSON.stringify({ id, name, email, isGuest: isGuest(user) } satisfies LastPerson));
}

export const forgetPerson = () => keyValue.remove(KEY);
onClearPersonalData('last person', forgetPerson);
