import { type PickedFile, pickedAsset, pickedDocument } from '@/messaging/media/media-picking';
import { log } from '@/platform/basics/log';
import { pickers } from '@/platform/media/pickers';
import type { PickedAsset } from '@/platform/media/pickers.types';
import { alerts } from '@/platform/system/alerts';
import { permissions } from '@/platform/system/permissions';
import type { Permission } from '@/platform/system/permissions.types';

/** What was chosen, and what is said when something of it can't be taken. */
export type Picked = { files: PickedFile[]; refused: string };

/** Somebody who has refused it is not asked again here. */
async function mayUse(permission: Permission): Promise<boolean> {
  const known = await permissions.check(permission);
  const status = known === 'denied' ? await permissions.request(permission) : known;
  return status === 'granted' || status === 'limited';
}

export type AttachmentSource = 'capture' | 'video' | 'media' | 'files';

type Way = {
  permission?: Permission;
  pick(allowMultiSelection: boolean): Promise<PickedFile[]>;
  /** what the person is told when the picker can't be opened, and the title when a chosen file can't be taken */
  unopened: string;
  refused: string;
};

const assets = (picked: PickedAsset[]) => picked.map(pickedAsset);

const MOST_AT_ONCE = 10;

/** A browser's dialog lets people choose any number. */
async function fromLibrary(selectionLimit: number) {
  const picked = await pickers.library({ kinds: ['photo', 'video'], quality: 0.8, selectionLimit });
  if (picked.length > selectionLimit)
    alerts.show(
      'Too many at once',
      `You can choose ${selectionLimit} photos and videos at a time. The first ${selectionLimit} of your ${picked.length} were added: choose the others afterwards.`,
    );
  return assets(picked.slice(0, selectionLimit));
}

const ways: Record<AttachmentSource, Way> = {
  capture: {
    permission: 'camera',
    pick: () => pickers.camera({ kinds: ['photo'], quality: 0.8 }).then(assets),
    unopened: 'An error occurred while opening the camera.',
    refused: 'Photo Processing Error',
  },
  video: {
    permission: 'camera',
    pick: () => pickers.camera({ kinds: ['video'] }).then(assets),
    unopened: 'An error occurred while opening the camera for video recording.',
    refused: 'Video Processing Error',
  },
  media: {
    permission: 'photos',
    pick: (several) => fromLibrary(several ? MOST_AT_ONCE : 1),
    unopened: 'An error occurred while opening the photos.',
    refused: 'Media Selection Error',
  },
  files: {
    pick: (allowMultiSelection) => pickers.documents({ allowMultiSelection }).then((picked) => picked.map(pickedDocument)),
    unopened: 'An error occurred while selecting files. Please try again.',
    refused: 'File Processing Error',
  },
};

/** Lets the person choose attachments; none when they leave without one. */
export async function pickAttachments(source: AttachmentSource, allowMultiSelection: boolean): Promise<Picked> {
  const { permission, pick, unopened, refused } = ways[source];
  try {
    if (permission && pickers.needPermission && !(await mayUse(permission))) return { files: [], refused };
    return { files: await pick(allowMultiSelection), refused };
  } catch (failure) {
    log.error('The picker could not be opened:', failure);
    alerts.show('Error', unopened);
    return { files: [], refused };
  }
}
