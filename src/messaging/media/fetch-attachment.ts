import type { ChatMedia } from '@/chat/chat-message';
import { attachmentKeys } from '@/chat/encrypted-attachment';
import { AttachmentEncryptionService } from '@/crypto/attachment-encryption';
import { newId } from '@/platform/basics/ids';
import { NotNow } from '@/platform/basics/not-now';
import { loadable } from '@/platform/basics/settings';
import { fileSystem } from '@/platform/disk/file-system';
import { isOutOfRoom } from '@/platform/disk/no-room';
import { downloadFile } from '@/platform/transfer/download';
import { isForNow, isGif, serverAddress } from './attachment-address';

/** The file can't be had from where it should lie. */
export class FileRefused extends Error {}

/** What came isn't what was sent. */
export class FileDamaged extends Error {}

/** A GIF lies with the service that it was chosen from. */
function sourceOf(item: ChatMedia): string {
  const address = isGif(item) ? loadable(item.url ?? '') : serverAddress(item);
  if (!address) throw new Error('This GIF lies with no service that is known here.');
  return address;
}

/** Fetches an attachment's file from where it lies and opens it. The path that it gives is the caller's to move or remove. */
export async function fetchAttachment(item: ChatMedia, onProgress: (share: number) => void = () => {}): Promise<string> {
  const arrived = `${fileSystem.folders.temporary}/download-${newId()}`;
  const keys = attachmentKeys(item);
  try {
    const status = await downloadFile(sourceOf(item), arrived, (bytes) => onProgress(Math.min(1, bytes / (item.size || bytes))));
    if (isForNow(status)) throw new NotNow(`The server can't hand over a file for now: ${status}`);
    if (status !== 200) throw new FileRefused(`${keys ? 'Encrypted media download' : 'Download'} failed with status ${status}`);
    return keys
      ? await AttachmentEncryptionService.decryptAttachment(arrived, { ...keys, fileName: 'attachment' }).catch(damaged)
      : arrived;
  } finally {
    if (keys) await AttachmentEncryptionService.cleanupFile(arrived);
  }
}

const damaged = (failure: unknown) => {
  if (failure instanceof NotNow || isOutOfRoom(failure)) throw failure;
  throw new FileDamaged((failure as Error)?.message);
};
