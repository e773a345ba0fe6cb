import { shareAsync } from 'expo-sharing';
import { addressOfFile } from './file-address';
import type { ShareFile } from './share-file.types';

export const shareFile: ShareFile = ({ path, mimeType, title }) => shareAsync(addressOfFile(path), { mimeType, dialogTitle: title });
