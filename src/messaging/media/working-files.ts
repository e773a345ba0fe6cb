import { clock } from '@/platform/basics/clock';
import { madeAt } from '@/platform/basics/ids';
import { fileSystem } from '@/platform/files/file-system';

const DAY_MS = 24 * 3600 * 1000;

/** Removes what was being worked on when the app was closed. Another window may be at its own files, but not for a whole day. */
export async function removeOldWorkingFiles() {
  const { temporary } = fileSystem.folders;
  for (const { name } of await fileSystem.list(temporary)) {
    const [, id = ''] = /^[a-z-]+-([\da-f]{8}-[\da-f]{4}-7.*)/.exec(name) ?? [];
    if ((madeAt(id) ?? Number.POSITIVE_INFINITY) < clock.now() - DAY_MS) await fileSystem.remove(`${temporary}/${name}`);
  }
}
