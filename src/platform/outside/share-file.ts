import { shareAsync } from 'expo-sharing';
import { uriOf } from '../disk/file-address';
import type { ShareFile } from './share-file.types';

export const shareFile: ShareFile = ({ path, mimeType, title }) => shareAsync(uriOf(path), { mimeType, dialogTitle: title });
