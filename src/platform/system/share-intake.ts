import { requireOptionalNativeModule } from 'expo';
import { Paths } from 'expo-file-system';
import { Platform } from 'react-native';
import { type TellsEvents, takeWhenever } from '../app/kept-by-android';
import { log } from '../basics/log';
import { settings } from '../basics/settings';
import { pathOfFile } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import type { ShareDataModule, ShareIntake } from './share-intake.types';
import { takeShares } from './take-shares';

const module = Platform.OS === 'android' ? requireOptionalNativeModule<ShareDataModule & TellsEvents>('ShareDataModule') : null;
/** The share extension of iOS can't reach the app's own folders. */
const container = Platform.OS === 'ios' ? Paths.appleSharedContainers?.[`group.${settings.applicationId}`]?.uri : undefined;

let take = async () => {};

export const shareIntake: ShareIntake = {
  folder: `${container ? pathOfFile(container).replace(/\/$/, '') : fileSystem.folders.caches}/shares`,
  onShare(listener) {
    if (!module) {
      if (Platform.OS === 'android') log.warn('ShareIntentModule: ShareDataModule not available');
      return () => {};
    }
    take = takeShares(module, listener);
    return takeWhenever(module, 'Android-ShareReceived', take);
  },
  checkPendingNow: () => take(),
};
