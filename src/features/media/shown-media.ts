import type { ChatMedia } from '@/chat/chat-message';
import { attachmentKeys } from '@/chat/encrypted-attachment';
import { isGif, serverAddress } from '@/messaging/media/attachment-address';
import type { AttachmentState } from '@/messaging/media/attachments';
import { loadable } from '@/platform/basics/settings';
import { addressOfFile, isLocalAddress } from '@/platform/disk/file-address';

type Item = Pick<ChatMedia, 'name' | 'url' | 'type' | 'metadata'>;
const text = (value: unknown) => (typeof value === 'string' ? value : '');

/** Where a file can be shown from: a small picture of it when there is one and `hasPreviews` allows it. Empty while there is nothing to show. */
export function effectiveUrl(item: Item, state: AttachmentState, isOwn: boolean, hasPreviews = true): string {
  const { address, availability, preview } = state;
  const { thumbnailPath, previewUrl } = item.metadata ?? {};
  if (hasPreviews) {
    const isHere = !availability || availability === 'available';
    // A moving picture's small one stands still.
    if (isOwn && isHere && isLocalAddress(thumbnailPath) && item.type !== 'image/gif') return addressOfFile(thumbnailPath);
    if (preview) return preview;
  }
  if (isGif(item)) return loadable(item.url || text(previewUrl));
  if (address) return address;
  // What was just sent shows before anybody has looked for it.
  if (isOwn && !availability && isLocalAddress(item.url)) return addressOfFile(item.url);
  return attachmentKeys(item) || availability !== 'server' ? '' : serverAddress(item);
}

/** What is said where a file can be downloaded. */
export const offerOf = (isDamaged: boolean | undefined) => (isDamaged ? 'Damaged. Download again' : 'Download');
