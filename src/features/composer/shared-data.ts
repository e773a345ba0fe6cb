import type { ChatMedia } from '@/chat/chat-message';
import { createInstantMediaPreview } from '@/messaging/media/media-picking';
import { MediaProcessingService, TooLarge } from '@/messaging/media/media-processing';
import type { ShareItem } from '@/navigation/share-items';
import { log } from '@/platform/basics/log';
import { fileNameOf } from '@/platform/disk/file-name';

type SharedFile = Exclude<ShareItem, { data: string }>;

const isFile = (item: ShareItem): item is SharedFile => !('data' in item);

export const processSharedDataToText = (items: ShareItem[]) => items.flatMap((item) => (isFile(item) ? [] : [item.data])).join('\n\n');

/** Takes over a shared file. A temporary copy is gone afterwards. */
async function attachmentOf({ address, isTemporary, mimeType, fileName }: SharedFile, at: number): Promise<ChatMedia> {
  const name = fileNameOf(fileName ?? `shared-file-${at + 1}`);
  if (!isTemporary) {
    const item = await createInstantMediaPreview({ uri: address, fileName: name, type: mimeType });
    // Photos and videos are known by their looks, everything else by its name.
    return /^(image|video)\//.test(item.type) ? item : { ...item, name };
  }
  const stored = await MediaProcessingService.processShareIntent(address, name, mimeType);
  const { width, height, thumbnailPath, stableFileName, originalSize, compressedSize, duration, waveform } = stored;
  const aspectRatio = width && height ? width / height : undefined;
  const about = { width, height, aspectRatio, thumbnailPath, duration, waveform };
  const metadata = { ...about, originalSize, compressedSize, stableFileName, isProcessed: true };
  return { id: stored.mediaId, name, url: stored.filePath, type: stored.mimeType, size: compressedSize, status: 'pending', metadata };
}

type Taken = { media: ChatMedia[]; refused: string[]; tooLarge: string[] };

/** The shared files as attachments, in their order, and the names of those that can't be taken. */
export async function processSharedDataToMedia(items: ShareItem[]): Promise<Taken> {
  const media: ChatMedia[] = [];
  const refused: string[] = [];
  const tooLarge: string[] = [];
  for (const [at, item] of items.filter(isFile).entries()) {
    try {
      media.push(await attachmentOf(item, at));
    } catch (failure) {
      log.error(`processSharedDataToMedia: Error processing item ${at}:`, failure);
      (failure instanceof TooLarge ? tooLarge : refused).push(item.fileName ?? `File ${at + 1}`);
    }
  }
  return { media, refused, tooLarge };
}

/** What is kept with each message of a share. */
export type SharedDataMetadata = {
  hasSharedContent: true;
  sharedDataCount: number;
  sharedSources: string[];
  sharedMetadata: Record<string, unknown>[];
};

/** Counts what was shared later to what was shared before. */
export function mergeSharedDataMetadata(summary: SharedDataMetadata | null, items: ShareItem[]): SharedDataMetadata | null {
  if (!items.length) return summary;
  const { sharedDataCount = 0, sharedSources = [], sharedMetadata = [] } = summary ?? {};
  return {
    hasSharedContent: true,
    sharedDataCount: sharedDataCount + items.length,
    sharedSources: [...new Set([...sharedSources, ...items.map(({ source }) => source)])],
    sharedMetadata,
  };
}

/** @public */
export const generateSharedDataMetadata = (items: ShareItem[]) => mergeSharedDataMetadata(null, items) ?? {};
