import { requestCameraPermission, requestGalleryPermission } from '@/platform/media/media-permissions';
import { pickers } from '@/platform/media/pickers';
import type { PickedAsset, PickOptions } from '@/platform/media/pickers.types';

type OnPicked = (assets: PickedAsset[]) => void;

/**
 * Asks the person, and ends when they are done. Nothing comes back from who refuses, or leaves without a choice. Fails when the picker
 * can't be opened.
 */
async function pick(source: 'library' | 'camera', onPicked: OnPicked, options: PickOptions) {
  const isAllowed = source === 'camera' ? requestCameraPermission : requestGalleryPermission;
  if (pickers.needPermission && !(await isAllowed())) return;
  const assets = await pickers[source](options);
  if (assets.length) onPicked(assets);
}

/** @public */
export const pickImages = (onPicked: OnPicked, options: PickOptions = { kinds: ['photo'], quality: 0.8 }) =>
  pick('library', onPicked, options);
export const pickMedia = (onPicked: OnPicked, options: PickOptions = { kinds: ['photo', 'video'], quality: 0.8 }) =>
  pick('library', onPicked, options);
export const capturePhoto = (onPicked: OnPicked, options: PickOptions = { kinds: ['photo'], quality: 0.9 }) =>
  pick('camera', onPicked, options);
export const captureVideo = (onPicked: OnPicked, options: PickOptions = { kinds: ['video'] }) => pick('camera', onPicked, options);
