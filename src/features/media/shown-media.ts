import type { ChatMedia } from '@/chat/chat-message';
import { attachmentKeys } from '@/chat/encrypted-attachment';
import { isGif, serverAddress } from '@/messaging/media/attachment-address';
import type { AttachmentState } from '@/messaging/media/attachments';
import { addressOfFile, isLocalAddress } from '@/platform/disk/file-address';

type Item = Pick<ChatMedia, 'name' | 'url' | 'type' | 'metadata'>;
const text = (value: unknown) => (typeof value === 'string' ? value : '');

/** Where the file itself can be shown from; empty while only its preview can. */
export function fullAddress(item: Item, { address, availability }: AttachmentState, isOwn: boolean): string {
  if (isGif(item)) return item.url || text(item.metadata?.previewUrl);
  if (address) return address;
  // What was just sent shows before anybody has looked for it.
  if (isOwn && !availability && isLocalAddress(item.url)) return addressOfFile(item.url);
  return attachmentKeys(item) || availability !== 'server' ? '' : serverAddress(item);
}

/** A small picture of the file, or the file itself when there is no smaller one. */
export function smallAddress(item: Item, state: AttachmentState, isOwn: boolean): string {
  const { thumbnailPath } = item.metadata ?? {};
  const isHere = !state.availability || state.availability === 'available';
  if (isOwn && isHere && isLocalAddress(text(thumbnailPath))) return addressOfFile(text(thumbnailPath));
  if (state.preview) return state.preview;
  return fullAddress(item, state, isOwn);
}
