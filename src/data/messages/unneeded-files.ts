import type { CommonPowerSyncDatabase } from '@powersync/common';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { addressOfFile, isLocalAddress, pathOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import type { MessageMedia } from '../schema/messages';

const PLACES = ['originalUri', 'uri', 'path', 'thumbnailPath'];

/** The folders that only the app looks into. What lies in the gallery, or was picked elsewhere, is the person's own to delete. */
const isOurs = (path: string) => {
  const { documents, library, caches } = fileSystem.folders;
  return [`${documents}/media/`, `${library}/media/`, `${caches}/`].some((folder) => path.startsWith(folder)) && !path.includes('/..');
};

const filesOf = ({ url, metadata }: Pick<MessageMedia, 'url' | 'metadata'>) =>
  [url, ...PLACES.map((name) => metadata?.[name])]
    .flatMap((place) => (typeof place === 'string' && isLocalAddress(place) ? pathOfFile(place) : []))
    .filter(isOurs);

/** Of these files, those that no attachment names. */
async function unused(powerSync: CommonPowerSyncDatabase, paths: string[]): Promise<string[]> {
  if (!paths.length) return [];
  const names = paths.flatMap((path) => [path, addressOfFile(path)]);
  // Another attachment's data may be nothing that SQLite can read.
  const places = ['m.url', ...PLACES.map((name) => `iif(json_valid(m.metadata), json_extract(m.metadata, '$.${name}'), NULL)`)];
  const used = await powerSync.getAll<{ place: string }>(
    `SELECT DISTINCT place.value AS place FROM message_media m, json_each(json_array(${places})) place
     WHERE place.value IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(names)],
  );
  const needed = new Set(used.map(({ place }) => pathOfFile(place)));
  return paths.filter((path) => !needed.has(path));
}

/** Removes the files of attachments that are gone, but for those that another message shows too. Never fails. */
export async function removeFilesOf(powerSync: CommonPowerSyncDatabase, gone: MessageMedia[]) {
  events.emit(
    'attachmentsGone',
    gone.map(({ id }) => id),
  );
  try {
    // What is still on its way up is being read.
    const files = new Set(gone.filter(({ status }) => status !== 'uploading').flatMap(filesOf));
    for (const path of await unused(powerSync, [...files])) await fileSystem.remove(path);
  } catch (failure) {
    log.warn('Files of deleted messages may still be here:', failure);
  }
}

/**
 * Removes those of the files that no message has any more: the app was closed before it got round to it. `kept` are meant for messages that
 * aren't stored yet.
 */
export async function removeForgotten(powerSync: CommonPowerSyncDatabase, files: string[], kept: Pick<MessageMedia, 'url' | 'metadata'>[]) {
  // An empty history may be one that is still to be restored.
  const { hasAny } = await powerSync.get<{ hasAny: number }>('SELECT EXISTS (SELECT 1 FROM message_media) AS hasAny');
  if (!hasAny) return;
  const waiting = new Set(kept.flatMap(filesOf));
  const left = files.filter((path) => isOurs(path) && !waiting.has(path));
  for (const path of await unused(powerSync, left)) await fileSystem.remove(path);
}
