import { shareAsync } from 'expo-sharing';
import { wait } from '../basics/clock';
import { uriOf } from '../disk/file-address';
import type { ShareFile } from './share-file.types';

/** Android says as soon as an app is chosen. Many read the file only then, and those that send it on some time later. */
const READ_MS = process.env.EXPO_OS === 'android' ? 10 * 60_000 : 0;

export const shareFile: ShareFile = async ({ path, mimeType, title }) => {
  await shareAsync(uriOf(path), { mimeType, dialogTitle: title });
  await wait(READ_MS);
};
