import type { ChatMedia } from '@/chat/chat-message';
import { createInstantMediaPreviews, processDocuments } from '@/messaging/media/media-picking';
import { log } from '@/platform/basics/log';
import { pickers } from '@/platform/media/pickers';
import { alerts } from '@/platform/system/alerts';
import { permissions } from '@/platform/system/permissions';
import type { Permission } from '@/platform/system/permissions.types';

/** Somebody who has refused it is not asked again here. */
async function mayUse(permission: Permission): Promise<boolean> {
  const known = await permissions.check(permission);
  const status = known === 'denied' ? await permissions.request(permission) : known;
  return status === 'granted' || status === 'limited';
}

type Steps<Picked> = {
  permission?: Permission;
  pick(): Promise<Picked[]>;
  prepare(picked: Picked[]): Promise<ChatMedia[]>;
  /** what the person is told when the picker can't be opened, and the title when the chosen files can't be taken */
  unopened: string;
  refused: string;
};

async function choose<Picked>({ permission, pick, prepare, unopened, refused }: Steps<Picked>): Promise<ChatMedia[]> {
  let picked: Picked[];
  try {
    if (permission && pickers.needPermission && !(await mayUse(permission))) return [];
    picked = await pick();
  } catch (failure) {
    log.error('The picker could not be opened:', failure);
    alerts.show('Error', unopened);
    return [];
  }
  try {
    return await prepare(picked);
  } catch (failure) {
    log.error(`${refused}:`, failure);
    alerts.show(refused, (failure as Error).message || 'An error occurred while processing the selected files.');
    return [];
  }
}

export type AttachmentSource = 'capture' | 'video' | 'media' | 'files';

/** Lets the person choose attachments; none when they leave without one. */
export function pickAttachments(source: AttachmentSource, allowMultiSelection: boolean): Promise<ChatMedia[]> {
  switch (source) {
    case 'capture':
      return choose({
        permission: 'camera',
        pick: () => pickers.camera({ kinds: ['photo'], quality: 0.8 }),
        prepare: createInstantMediaPreviews,
        unopened: 'An error occurred while opening the camera.',
        refused: 'Photo Processing Error',
      });
    case 'video':
      return choose({
        permission: 'camera',
        pick: () => pickers.camera({ kinds: ['video'] }),
        prepare: createInstantMediaPreviews,
        unopened: 'An error occurred while opening the camera for video recording.',
        refused: 'Video Processing Error',
      });
    case 'media':
      return choose({
        permission: 'photos',
        pick: () => pickers.library({ kinds: ['photo', 'video'], quality: 0.8, selectionLimit: allowMultiSelection ? 10 : 1 }),
        prepare: createInstantMediaPreviews,
        unopened: 'An error occurred while opening the photos.',
        refused: 'Media Selection Error',
      });
    case 'files':
      return choose({
        pick: () => pickers.documents({ allowMultiSelection }),
        prepare: processDocuments,
        unopened: 'An error occurred while selecting files. Please try again.',
        refused: 'File Processing Error',
      });
  }
}
