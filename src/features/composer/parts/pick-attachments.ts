import { capturePhoto, captureVideo, pickMedia } from '@/messaging/media/media-pickers';
import { type PickedFile, pickedAsset, pickedDocument } from '@/messaging/media/media-picking';
import { log } from '@/platform/basics/log';
import { pickers } from '@/platform/media/pickers';
import type { PickedAsset } from '@/platform/media/pickers.types';
import { alerts } from '@/platform/system/alerts';

/** What was chosen, and what is said when something of it can't be taken. */
export type Picked = { files: PickedFile[]; refused: string };

export type AttachmentSource = 'capture' | 'video' | 'media' | 'files';

type OnPicked = (files: PickedFile[]) => void;
type Way = {
  pick(onPicked: OnPicked, allowMultiSelection: boolean): Promise<void>;
  /** what the log and the person are told when the picker can't be opened, and the title when a chosen file can't be taken */
  complaint: string;
  unopened: string;
  refused: string;
};

const MOST_AT_ONCE = 10;

/** A browser's dialog lets people choose any number. */
function atMost(limit: number, picked: PickedAsset[]) {
  if (picked.length > limit)
    alerts.show(
      'Too many at once',
      `You can choose ${limit} photos and videos at a time. The first ${limit} of your ${picked.length} were added: choose the others afterwards.`,
    );
  return picked.slice(0, limit).map(pickedAsset);
}

const ways: Record<AttachmentSource, Way> = {
  capture: {
    pick: (onPicked) => capturePhoto((assets) => onPicked(assets.map(pickedAsset)), { kinds: ['photo'], quality: 0.8 }),
    complaint: 'Error in handleCapturePhoto',
    unopened: 'An error occurred while opening the camera.',
    refused: 'Photo Processing Error',
  },
  video: {
    pick: (onPicked) => captureVideo((assets) => onPicked(assets.map(pickedAsset))),
    complaint: 'Error in handleCaptureVideo',
    unopened: 'An error occurred while opening the camera for video recording.',
    refused: 'Video Processing Error',
  },
  media: {
    pick(onPicked, allowMultiSelection) {
      const selectionLimit = allowMultiSelection ? MOST_AT_ONCE : 1;
      return pickMedia((assets) => onPicked(atMost(selectionLimit, assets)), { kinds: ['photo', 'video'], quality: 0.8, selectionLimit });
    },
    complaint: 'The photos could not be opened',
    unopened: 'An error occurred while opening the photos.',
    refused: 'Media Selection Error',
  },
  files: {
    pick: async (onPicked, allowMultiSelection) => onPicked((await pickers.documents({ allowMultiSelection })).map(pickedDocument)),
    complaint: 'DocumentPicker Error',
    unopened: 'An error occurred while selecting files. Please try again.',
    refused: 'File Processing Error',
  },
};

/** Lets the person choose attachments; none when they leave without one. */
export async function pickAttachments(source: AttachmentSource, allowMultiSelection: boolean): Promise<Picked> {
  const { pick, complaint, unopened, refused } = ways[source];
  const picked: Picked = { files: [], refused };
  try {
    await pick((files) => picked.files.push(...files), allowMultiSelection);
  } catch (failure) {
    log.error(`${complaint}:`, failure);
    alerts.show('Error', unopened);
  }
  return picked;
}
