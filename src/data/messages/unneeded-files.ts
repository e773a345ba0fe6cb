import type { CommonPowerSyncDatabase } from '@powersync/common';
import { log } from '@/platform/basics/log';
import { addressOfFile, isLocalAddress, pathOfFile } from '@/platform/files/file-address';
import { fileSystem } from '@/platform/files/file-system';
import type { MessageMedia } from '../schema/messages';

/** What is shown of an attachment until it is downloaded. */
export const previewPath = (mediaId: string) => `${fileSystem.folders.caches}/previews/${encodeURIComponent(mediaId)}.jpg`;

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

/** Removes the files of attachments that are gone, but for those that another message shows too. Never fails. */
export async function removeFilesOf(powerSync: CommonPowerSyncDatabase, gone: MessageMedia[]) {
  try {
    // What is still on its way up is being read.
    const files = new Set(gone.filter(({ status }) => status !== 'uploading').flatMap(filesOf));
    if (files.size) {
      const names = [...files].flatMap((path) => [path, addressOfFile(path)]);
      const places = ['m.url', ...PLACES.map((name) => `json_extract(m.metadata, '$.${name}')`)];
      const used = await powerSync.getAll<{ place: string }>(
        `SELECT DISTINCT place.value AS place FROM message_media m, json_each(json_array(${places})) place
         WHERE place.value IN (SELECT value FROM json_each(?))`,
        [JSON.stringify(names)],
      );
      for (const { place } of used) files.delete(pathOfFile(place));
    }
    for (const path of [...files, ...gone.map(({ id }) => previewPath(id))]) await fileSystem.remove(path);
  } catch (failure) {
    log.warn('Files of deleted messages may still be here:', failure);
  }
}
