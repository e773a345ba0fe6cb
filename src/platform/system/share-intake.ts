/*
 * Brings what other apps share to one listener, from the app's own module on Android and from
 * expo-sharing on iOS. For iOS, `ofExtension` puts the shared payloads into the form of the
 * Android module, so that `takeShares` can serve both. `onShare` sets the `take` that
 * `checkPendingNow` calls later.
 */
import { requireOptionalNativeModule } from 'expo';
import { clearSharedPayloads, getSharedPayloads, type SharePayload } from 'expo-sharing';
import { Platform } from 'react-native';
import { type TellsEvents, takeInFront, takeWhenever } from '../app/kept-by-android';
import { newId } from '../basics/ids';
import { log } from '../basics/log';
import { pathOfUri } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import type { ShareDataModule, ShareIntake } from './share-intake.types';
import { takeShares } from './take-shares';

const module = Platform.OS === 'android' ? requireOptionalNativeModule<ShareDataModule & TellsEvents>('ShareDataModule') : null;
const folder = `${fileSystem.folders.caches}/shares`;

/**
 * Gives a list of one entry, or an empty one for a file that can't be moved, so that one failure
 * doesn't lose the other items.
 */
async function takeOver({ shareType, value, mimeType }: SharePayload) {
  if (shareType === 'text' || shareType === 'url') return [{ mimeType: 'text/plain', data: value }];
  const path = pathOfUri(value);
  const tempPath = `${folder}/shared-${newId()}`;
  try {
    await fileSystem.move(path, tempPath);
  } catch (failure) {
    log.warn('ShareIntentModule: A shared file is left out:', failure);
    return [];
  }
  // The last part of the path is the name: "/a/b/photo.jpg" gives "photo.jpg".
  return [{ mimeType, tempPath, fileName: path.slice(path.lastIndexOf('/') + 1) }];
}

/** An iPhone's share extension can't reach the app's own folders. What it leaves in its own is deleted with the list of it. */
const ofExtension: ShareDataModule = {
  // All items become one JSON text, hence one call of the listener. The files are moved before
  // this resolves, and `takeShares` clears the list after that.
  async getPendingShareData() {
    const items = await Promise.all(getSharedPayloads().map(takeOver));
    return items.length ? [JSON.stringify(items.flat())] : [];
  },
  clearPendingShareData: async () => clearSharedPayloads(),
};

/**
 * Until `onShare` has been called, `checkPendingNow` does nothing.
 */
let take = async () => {};

export const shareIntake: ShareIntake = {
  folder,
  onShare(listener) {
    if (Platform.OS === 'ios') {
      take = takeShares(ofExtension, listener);
      return takeInFront(take);
    }
    if (!module) {
      log.warn('ShareIntentModule: ShareDataModule not available');
      return () => {};
    }
    take = takeShares(module, listener);
    return takeWhenever(module, 'Android-ShareReceived', take);
  },
  checkPendingNow: () => take(),
};
