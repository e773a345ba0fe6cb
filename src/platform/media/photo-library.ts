import { Asset, requestPermissionsAsync } from 'expo-media-library';
import { Platform } from 'react-native';
import { log } from '../basics/log';

async function save(uri: string) {
  // Android lets every app add to the gallery.
  if (Platform.OS === 'ios') await requestPermissionsAsync(true);
  await Asset.create(uri);
}

/** What was taken for a message stays with the person's own photos too. */
export const savePhotoLibraryCopy = (uri: string) =>
  void save(uri).catch((failure) => log.warn('The photo is only in the message:', failure));
