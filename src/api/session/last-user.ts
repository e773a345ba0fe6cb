import { keyValue } from '@/platform/storage/key-value';

const KEY = 'mivra-last-user';

/** The id of who signed in last, on a device that may belong to somebody else by now. */
export const lastUser = { read: () => keyValue.read(KEY), write: (id: string) => keyValue.write(KEY, id) };
