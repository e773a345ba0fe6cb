import { removeForgotten } from '@/data/messages/unneeded-files';
import type { OwnDevice } from '@/device/own-device';
import { clock, wait } from '@/platform/basics/clock';
import { madeAt } from '@/platform/basics/ids';
import { fileSystem } from '@/platform/disk/file-system';
import { innerPaths } from '@/platform/media/media-folders';
import { MediaPathsService } from '@/platform/media/media-paths-service';
import { ifAlone } from '@/platform/tabs/alone';
import { unstored } from '../outgoing/unstored';

const DAY_MS = 24 * 3600 * 1000;
/** The first screen needs the database more. */
const START_MS = 3000;

/**
 * Removes what was being worked on when the app was closed, and what other apps shared and nobody sent. Another window may be at its own
 * files, but not for a whole day.
 */
export async function removeOldWorkingFiles() {
  const { temporary, caches } = fileSystem.folders;
  for (const folder of [temporary, `${caches}/shares`])
    for (const { name } of await fileSystem.list(folder)) {
      const [, id = ''] = /^[a-z-]+-([\da-f]{8}-[\da-f]{4}-7.*)/.exec(name) ?? [];
      if ((madeAt(id) ?? Number.POSITIVE_INFINITY) < clock.now() - DAY_MS) await fileSystem.remove(`${folder}/${name}`);
    }
}

/** Removes what was chosen and never sent, and what deleted messages have left. What comes in from now on isn't among it. */
export const removeForgottenFiles = (device: OwnDevice) =>
  ifAlone(async () => {
    const { senderPaths } = await MediaPathsService.getStoragePaths();
    const inner = innerPaths();
    const folders = new Set([senderPaths, inner.senderPaths, inner.receiverPaths].flatMap((paths) => Object.values(paths)));
    const lists = await Promise.all(
      [...folders].map(async (folder) => (await fileSystem.list(folder)).map(({ name }) => `${folder}/${name}`)),
    );
    const inComposers = Object.values(device.store.getState().composerMedia).flat();
    const unsent = [...unstored.of(device).flatMap(({ media }) => media), ...inComposers];
    await wait(START_MS);
    await removeForgotten(device.instance.powerSync, lists.flat(), unsent);
  });
