import { customType } from 'drizzle-orm/sqlite-core';
import { isLocalAddress, pathOfFile } from '@/platform/disk/file-address';
import { presentAddress } from '@/platform/disk/present-address';

/** Where an attachment's own file may lie on this device, best first. */
export const FILE_PATHS = ['originalUri', 'uri', 'path'] as const;
/**
 * Every key that names a file of this device. None of them leaves it or comes in from outside, and the files go when their message is
 * deleted: another key for a path belongs in here.
 */
export const LOCAL_PATHS = [...FILE_PATHS, 'thumbnailPath'] as const;

/** What else only the device that keeps the attachment knows. */
type OnThisDevice = {
  /** sent anew from where it came from, under a key of its own */
  isForwarded?: boolean;
  isReceiverDownload?: boolean;
  receiverFilename?: string;
  /** by which iOS and Android let the app back to a file that was picked */
  bookmarkData?: unknown;
  hasPersistentPermission?: unknown;
};
const FURTHER: Record<keyof OnThisDevice, true> = {
  isForwarded: true,
  isReceiverDownload: true,
  receiverFilename: true,
  bookmarkData: true,
  hasPersistentPermission: true,
};
/** The keys that neither leave this device nor come in from another one. */
export const KEPT_HERE: string[] = [...LOCAL_PATHS, ...Object.keys(FURTHER)];

/** What travels with the attachment. Nobody has looked whether a sender's values are of the right kind. */
type Told = {
  /** the id that it came with, where an attachment of another message has that here */
  sentAs?: unknown;
  /** the attachment's id in the composer that it was chosen in */
  clientId?: unknown;
  /** made ready to be sent */
  isProcessed?: unknown;
  stableFileName?: unknown;
  serverFileName?: unknown;
  /** the keys of an encrypted file: see `attachmentKeys` */
  e2eeAttachment?: unknown;
  originalSize?: unknown;
  compressedSize?: unknown;
  width?: unknown;
  height?: unknown;
  aspectRatio?: unknown;
  /** seconds */
  duration?: unknown;
  waveform?: unknown;
  /** a GIF is shown from where everybody can reach it */
  isGif?: unknown;
  tenorId?: unknown;
  previewUrl?: unknown;
};

/** What an attachment knows of itself beside the columns of its row. */
export type AttachmentMetadata = { [Key in (typeof LOCAL_PATHS)[number]]?: string } & OnThisDevice & Told;

/** Its column, which gives the files as they are called now. */
export const attachmentMetadata = customType<{ data: AttachmentMetadata; driverData: string }>({
  dataType: () => 'text',
  toDriver: (metadata) => JSON.stringify(metadata),
  fromDriver(stored) {
    const metadata = JSON.parse(stored) as AttachmentMetadata;
    for (const key of LOCAL_PATHS) if (typeof metadata?.[key] === 'string') metadata[key] = presentAddress(metadata[key]);
    return metadata;
  },
});

type Item = { url?: string | null; metadata?: AttachmentMetadata | null };

/** The paths of the files that an attachment has on this device. */
export const localPathsOf = ({ url, metadata }: Item, keys: readonly (typeof LOCAL_PATHS)[number][] = LOCAL_PATHS): string[] =>
  [url, ...keys.map((key) => metadata?.[key])].flatMap((place) => (isLocalAddress(place) ? pathOfFile(place) : []));
