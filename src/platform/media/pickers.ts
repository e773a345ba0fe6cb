import { getDocumentAsync } from 'expo-document-picker';
import {
  type ImagePickerOptions,
  type ImagePickerResult,
  launchCameraAsync,
  launchImageLibraryAsync,
  VideoExportPreset,
} from 'expo-image-picker';
import { addressOfFile, pathOfUri } from '../disk/file-address';
import { whileCameraIsOpen } from './left-pictures';
import { savePhotoLibraryCopy } from './photo-library';
import type { PickedAsset, Pickers, PickOptions } from './pickers.types';

const settings = ({ kinds, quality, selectionLimit = 1 }: PickOptions): ImagePickerOptions => ({
  mediaTypes: kinds.map((kind) => (kind === 'photo' ? 'images' : 'videos')),
  quality,
  selectionLimit,
  allowsMultipleSelection: selectionLimit !== 1,
  videoExportPreset: VideoExportPreset.HighestQuality,
});

const chosen = ({ assets }: ImagePickerResult): PickedAsset[] =>
  (assets ?? []).map(({ uri, fileName, mimeType, fileSize, width, height }) => ({
    uri,
    fileName: fileName ?? undefined,
    type: mimeType,
    fileSize,
    width,
    height,
  }));

/** Android's picker makes a still of a GIF unless it leaves everything as it is. Photos are made smaller when they are sent. */
const LIBRARY_QUALITY = process.env.EXPO_OS === 'android' ? { quality: 1 } : {};

export const pickers: Pickers = {
  needPermission: true,
  library: async (options) => chosen(await launchImageLibraryAsync({ ...settings(options), ...LIBRARY_QUALITY })),
  async camera(options) {
    const taken = chosen(await whileCameraIsOpen(() => launchCameraAsync(settings(options))));
    for (const { uri } of taken) savePhotoLibraryCopy(uri);
    return taken;
  },
  async documents({ allowMultiSelection }) {
    const { assets } = await getDocumentAsync({ multiple: allowMultiSelection, copyToCacheDirectory: true, base64: false });
    // The copy's name ends as the document's does, and may hold what addresses can't.
    return (assets ?? []).map(({ uri, name, mimeType, size }) => ({ uri: addressOfFile(pathOfUri(uri)), name, type: mimeType, size }));
  },
};
