import { keyValue } from '@/platform/storage/key-value';

export const LAST_USER = 'mivra-last-user';

/** The id of who signed in last, on a device that may belong to somebody else by now. */
export const lastUser = { read: () => keyValue.read(LAST_USER), write: (id: string) => keyValue.write(LAST_USER, id) };
