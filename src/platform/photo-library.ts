import { saveToLibraryAsync } from 'expo-media-library';
import { log } from './log';

/** What was taken for a message stays with the person's own photos too. */
export const savePhotoLibraryCopy = (uri: string) =>
  void saveToLibraryAsync(uri).catch((failure) => log.warn('The photo is only in the message:', failure));
