/*
 * Turns a chosen source into a list of picked files, by way of a table that holds a picker and its
 * error wording for each source. The pickers report through a callback, and the exported function
 * gathers what they report into the result it returns. A picker that fails is logged and announced
 * here, so the caller still gets an ordinary result. The refusal text is only passed along, for
 * use when the files turn out to be unusable later.
 */
import { capturePhoto, captureVideo, pickMedia } from '@/messaging/media/media-pickers';
import { type PickedFile, pickedAsset, pickedDocument } from '@/messaging/media/media-picking';
import { log } from '@/platform/basics/log';
import { pickers } from '@/platform/media/pickers';
import type { PickedAsset } from '@/platform/media/pickers.types';
import { alerts } from '@/platform/system/alerts';
import type { Refusal } from '../taking-in';

/** What was chosen, and what is said when something of it can't be taken. */
export type Picked = { files: PickedFile[]; refusal: Refusal };

export type AttachmentSource = 'capture' | 'video' | 'media' | 'files';

type OnPicked = (files: PickedFile[]) => void;
type Way = {
  /**
   * Files come through the callback, while the promise says that the picker is done or has failed.
   * Files reported after it resolves would be too late for a caller that has already read the
   * result.
   */
  pick(onPicked: OnPicked, allowMultiSelection: boolean): Promise<void>;
  /** what the log and the person are told when the picker can't be opened */
  complaint: string;
  unopened: string;
  refusal: Refusal;
};

const MOST_AT_ONCE = 10;

/** A browser's dialog lets people choose any number. */
function atMost(limit: number, picked: PickedAsset[]) {
  // With a limit of 10 and 12 assets, the person is told and the first 10 are kept in their order;
  // 10 or fewer pass without a message.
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
    refusal: {
      title: 'Photo Processing Error',
      complaint: 'Error processing camera assets:',
      message: 'An error occurred while processing the photo.',
    },
  },
  video: {
    pick: (onPicked) => captureVideo((assets) => onPicked(assets.map(pickedAsset))),
    complaint: 'Error in handleCaptureVideo',
    unopened: 'An error occurred while opening the camera for video recording.',
    refusal: {
      title: 'Video Processing Error',
      complaint: 'Error processing captured video:',
      message: 'An error occurred while processing the video.',
    },
  },
  media: {
    pick(onPicked, allowMultiSelection) {
      // The limit goes to the picker and again to `atMost`, which cuts the list where a dialog
      // didn't keep to it.
      const selectionLimit = allowMultiSelection ? MOST_AT_ONCE : 1;
      return pickMedia((assets) => onPicked(atMost(selectionLimit, assets)), { kinds: ['photo', 'video'], quality: 0.8, selectionLimit });
    },
    complaint: 'The photos could not be opened',
    unopened: 'An error occurred while opening the photos.',
    refusal: {
      title: 'Media Selection Error',
      complaint: 'Error processing selected media:',
      message: 'An error occurred while processing the selected media.',
    },
  },
  files: {
    // Documents are returned by the picker, so the callback is called here. `atMost` isn't
    // applied: 12 documents stay 12.
    pick: async (onPicked, allowMultiSelection) => onPicked((await pickers.documents({ allowMultiSelection })).map(pickedDocument)),
    complaint: 'DocumentPicker Error',
    unopened: 'An error occurred while selecting files. Please try again.',
    refusal: {
      title: 'File Processing Error',
      complaint: 'Error processing document files:',
      message: 'An error occurred while processing the selected files.',
    },
  },
};

/** Lets the person choose attachments; none when they leave without one. */
export async function pickAttachments(source: AttachmentSource, allowMultiSelection: boolean): Promise<Picked> {
  const { pick, complaint, unopened, refusal } = ways[source];
  // The callback adds to this array, so files that arrived before a failure are still returned. It
  // stays empty when nothing was chosen.
  const picked: Picked = { files: [], refusal };
  try {
    await pick((files) => picked.files.push(...files), allowMultiSelection);
  } catch (failure) {
    log.error(`${complaint}:`, failure);
    alerts.show('Error', unopened);
  }
  return picked;
}
