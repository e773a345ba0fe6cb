import { Asset, requestPermissionsAsync } from 'expo-media-library';
import { Platform } from 'react-native';
import { log } from '../basics/log';
import { requestStoragePermission } from './media-permissions';

async function save(uri: string) {
  await (Platform.OS === 'ios' ? requestPermissionsAsync(true) : requestStoragePermission());
  await Asset.create(uri);
}

/** What was taken for a message stays with the person's own photos too. */
export const savePhotoLibraryCopy = (uri: string) =>
  void save(uri).catch((failure) => log.warn('The photo is only in the message:', failure));
