import { AttachmentEncryptionService } from '@/crypto/attachment-encryption';
import { events } from '@/platform/basics/events';
import { newId } from '@/platform/basics/ids';
import { NotNow } from '@/platform/basics/not-now';
import { fileSystem } from '@/platform/disk/file-system';
import { exclusively } from '@/platform/tabs/exclusively';
import { downloadFile } from '@/platform/transfer/download';
import { isForNow, type previewOf } from './attachment-address';
import { removeThumbnail } from './pdf-thumbnail';

/** What is shown of an attachment until it is downloaded. */
export const previewPath = (mediaId: string) => `${fileSystem.folders.caches}/previews/${encodeURIComponent(mediaId)}.jpg`;
events.on('attachmentsGone', (gone) => {
  for (const { id, url } of gone) {
    void AttachmentEncryptionService.cleanupFile(previewPath(id));
    if (url?.endsWith('.pdf')) void removeThumbnail(url);
  }
});

/** Previews load unasked, so a sender's must not be large. Ours have a twentieth of this. */
const LARGEST_PREVIEW = 2 << 20;
const refuseLarge = (bytes: number) => {
  if (bytes > LARGEST_PREVIEW) throw new Error('This preview is too large for one.');
};

/** All tabs fetch it at the same moment. A browser can't draw a picture any more whose file was replaced: the first one stays. */
const keepFirst = async (path: string, target: string) =>
  (await fileSystem.sizeOf(target)) === undefined ? fileSystem.move(path, target) : fileSystem.remove(path);

/** Downloads and opens the small picture that was sent along. */
export async function fetchPreview(mediaId: string, preview: NonNullable<ReturnType<typeof previewOf>>) {
  const encrypted = `${fileSystem.folders.temporary}/enc-preview-${newId()}`;
  try {
    const status = await downloadFile(preview.address, encrypted, refuseLarge);
    if (isForNow(status)) throw new NotNow(`The server can't hand over a preview for now: ${status}`);
    if (status !== 200) throw new Error(`Encrypted thumbnail download failed (${status})`);
    const plain = await AttachmentEncryptionService.decryptAttachment(encrypted, { ...preview, fileName: 'preview.jpg' });
    await exclusively(`preview ${mediaId}`, () => keepFirst(plain, previewPath(mediaId)));
  } finally {
    await AttachmentEncryptionService.cleanupFile(encrypted);
  }
}
