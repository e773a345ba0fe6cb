import type { CommonPowerSyncDatabase } from '@powersync/common';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { fileSystem } from '@/platform/disk/file-system';
import { localPathsOf } from '../schema/attachment-metadata';
import type { MessageMedia } from '../schema/messages';

/** The folders that only the app looks into. What lies in the gallery, or was picked elsewhere, is the person's own to delete. */
const isOurs = (path: string) => {
  const { documents, library, caches } = fileSystem.folders;
  return [`${documents}/media/`, `${library}/media/`, `${caches}/`].some((folder) => path.startsWith(folder)) && !path.includes('/..');
};

const nameOf = (place: string) => place.slice(place.lastIndexOf('/') + 1);
/** Its name with the folder right above. A video's still may be called as another photo is: only their folders differ. */
const endOf = (place: string) => place.split('/').slice(-2).join('/');

/**
 * Of these files, those that no attachment names, under whatever key. Only the end of the path counts: iOS gives the app another folder with
 * each update, and the rows go on naming the former one.
 */
async function unused(powerSync: CommonPowerSyncDatabase, paths: string[]): Promise<string[]> {
  if (!paths.length) return [];
  // An attachment's data may be nothing that SQLite can read.
  const used = await powerSync.getAll<{ place: string }>(
    `WITH places AS (
       SELECT url AS place FROM message_media
       UNION ALL SELECT value FROM message_media, json_each(iif(json_valid(metadata), metadata, '{}')) WHERE json_each.type = 'text'
     )
     SELECT DISTINCT place FROM places
     WHERE replace(place, rtrim(place, replace(place, '/', '')), '') IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(paths.map(nameOf))],
  );
  const needed = new Set(used.map(({ place }) => endOf(place)));
  return paths.filter((path) => !needed.has(endOf(path)));
}

/** Removes the files of attachments that are gone, but for those that another message shows too. Never fails. */
export async function removeFilesOf(powerSync: CommonPowerSyncDatabase, gone: MessageMedia[]) {
  events.emit('attachmentsGone', gone);
  try {
    // Files of running uploads are still being read.
    const files = new Set(
      gone
        .filter(({ status }) => status !== 'uploading')
        .flatMap((item) => localPathsOf(item))
        .filter(isOurs),
    );
    for (const path of await unused(powerSync, [...files])) await fileSystem.remove(path);
  } catch (failure) {
    log.warn('Files of deleted messages may still be here:', failure);
  }
}

/**
 * Removes those of the files that no message has any more: the app was closed before it got round to it. `kept` are meant for messages that
 * aren't stored yet.
 */
export async function removeForgotten(
  powerSync: CommonPowerSyncDatabase,
  files: string[],
  kept: Partial<Pick<MessageMedia, 'url' | 'metadata'>>[],
) {
  // An empty history may be one that is still to be restored.
  const { hasAny } = await powerSync.get<{ hasAny: number }>('SELECT EXISTS (SELECT 1 FROM message_media) AS hasAny');
  if (!hasAny) return;
  const waiting = new Set(
    kept.flatMap(({ url, metadata }) => [url, ...Object.values(metadata ?? {})]).map((place) => endOf(String(place))),
  );
  const left = files.filter((path) => isOurs(path) && !waiting.has(endOf(path)));
  for (const path of await unused(powerSync, left)) await fileSystem.remove(path);
}
