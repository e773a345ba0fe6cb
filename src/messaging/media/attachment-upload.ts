import { uploadMedia } from '@/api/requests/media-upload';
import { isUnanswered } from '@/api/requests/unanswered';
import { attachmentKeys } from '@/chat/encrypted-attachment';
import { AttachmentEncryptionService, type EncryptedAttachmentResult } from '@/crypto/attachment-encryption';
import type { MessageMedia } from '@/data/schema/messages';
import { log } from '@/platform/basics/log';
import { NotNow } from '@/platform/basics/not-now';
import { addressOfFile, pathOfFile } from '@/platform/disk/file-address';
import { fileSystem } from '@/platform/disk/file-system';
import { isOutOfRoom, tellNoRoom } from '@/platform/disk/no-room';
import { SendFailure } from '../outgoing/send-failure';
import { fetchAttachment } from './fetch-attachment';
import { LARGEST, MediaProcessingService } from './media-processing';

const ANY_TYPE = 'application/octet-stream';

export type UploadSteps = {
  /** Keeps what is done, so that another try needn't do it again. */
  keep(changes: Partial<MessageMedia>): Promise<unknown>;
  onProgress(percent: number): void;
};

const descriptorOf = ({ key, iv, digest, plaintextHash, fileSize, encryptedSize, mimeType, fileName }: EncryptedAttachmentResult) => ({
  version: 1,
  algorithm: 'aes-256-gcm',
  key,
  iv,
  digest,
  plaintextHash,
  originalSize: fileSize,
  encryptedSize,
  mimeType,
  fileName,
});

async function refuseUnsendable(path: string) {
  const size = await fileSystem.sizeOf(path);
  if (size === undefined) throw new SendFailure(`File not found at path: ${path}`);
  if (size > LARGEST) throw new SendFailure(`File too large: ${Math.round(size / 1_048_576)}MB`);
}

/** Another try may well succeed. */
const canWait = (failure: unknown) => isUnanswered(failure) || failure instanceof NotNow || isOutOfRoom(failure);

type Tell = UploadSteps['onProgress'];
/** Steps take their turn in the whole, from one percentage to another. */
const between = (from: number, to: number, tell: Tell) => (share: number) => tell(from + share * (to - from));

/** Encrypts a file under a key of its own and brings it to the server. Gives how it is found and opened there. */
async function uploadEncrypted(path: string, mimeType: string, fileName: string, begun: number, tell: Tell) {
  const onSeal = between(begun, (begun + 50) / 2, tell);
  const encrypted = await AttachmentEncryptionService.encryptAttachment(path, mimeType, fileName, onSeal);
  try {
    const steps = { onPrepare: between((begun + 50) / 2, 50, tell), onProgress: between(50, 100, tell) };
    const { name } = await uploadMedia({ media: encrypted.encryptedFilePath, type: ANY_TYPE, ...steps });
    return { serverFileName: name, descriptor: descriptorOf(encrypted) };
  } finally {
    await AttachmentEncryptionService.cleanupFile(encrypted.encryptedFilePath);
  }
}

/** It waits for the line as its photo does. A message does without a preview only where none can be had. */
async function uploadThumbnail(path: unknown, fileName: string) {
  if (typeof path !== 'string' || !path) return undefined;
  try {
    const { serverFileName, descriptor } = await uploadEncrypted(pathOfFile(path), 'image/jpeg', fileName, 0, () => {});
    return { ...descriptor, serverFileName };
  } catch (failure) {
    if (canWait(failure)) throw failure;
    log.warn('[E2E] Thumbnail ciphertext upload failed, continuing without encrypted preview:', failure);
    return undefined;
  }
}

/** What is forwarded may never have been on this device: then it comes from where it was sent to. */
async function staged(item: MessageMedia): Promise<{ item: MessageMedia; temporary?: string }> {
  const { isForwarded, originalUri } = item.metadata ?? {};
  if (!isForwarded || item.metadata?.isProcessed) return { item };
  if (typeof originalUri === 'string' && (await fileSystem.sizeOf(pathOfFile(originalUri))) !== undefined) return { item };
  const temporary = await fetchAttachment(item);
  return { item: { ...item, metadata: { ...item.metadata, originalUri: addressOfFile(temporary) } }, temporary };
}

/** Makes what was picked quick to send. */
async function processed(item: MessageMedia, { keep, onProgress }: UploadSteps): Promise<MessageMedia> {
  const { originalUri, isProcessed } = item.metadata ?? {};
  if (isProcessed || typeof originalUri !== 'string') return item;
  onProgress(0);
  const made = await MediaProcessingService.processShareIntentDirect(originalUri, item.name, item.type, (percent) =>
    onProgress(percent / 4),
  );
  const { width = item.metadata?.width, height = item.metadata?.height, thumbnailPath, stableFileName, duration, waveform } = made;
  const changes = {
    url: made.filePath,
    type: made.mimeType,
    // A picture of another kind is a JPEG now, and says so.
    name: made.mimeType === item.type ? item.name : item.name.replace(/(\.[^.]*)?$/, '.jpg'),
    size: made.compressedSize,
    metadata: {
      ...item.metadata,
      ...{ isProcessed: true, originalUri: made.filePath, width, height, thumbnailPath, stableFileName },
      ...(duration && { duration, waveform }),
    },
  };
  // The picked copy stays: a message to several people has it too.
  await keep(changes);
  return { ...item, ...changes };
}

/** Brings one attachment to the server. Fails with a `SendFailure` when no other try will help. */
export async function uploadAttachment(picked: MessageMedia, isEncrypted: boolean, steps: UploadSteps): Promise<void> {
  let temporary: string | undefined;
  try {
    const source = await staged(picked);
    temporary = source.temporary;
    const item = await processed(source.item, steps);
    const { e2eeAttachment: _, isForwarded: __, ...metadata } = item.metadata ?? {};
    const path = pathOfFile(item.url ?? '');
    await refuseUnsendable(path);
    const begun = item === source.item ? 0 : 25;
    if (isEncrypted) {
      let { serverFileName } = metadata;
      // An earlier try may have broken off at the preview.
      let keys = picked.metadata?.isForwarded ? undefined : attachmentKeys(picked);
      if (!keys) {
        const uploaded = await uploadEncrypted(path, item.type || ANY_TYPE, item.name, begun, steps.onProgress);
        serverFileName = uploaded.serverFileName;
        keys = uploaded.descriptor;
        if (metadata.thumbnailPath) await steps.keep({ metadata: { ...metadata, serverFileName, e2eeAttachment: keys } });
      }
      const thumbnail = await uploadThumbnail(metadata.thumbnailPath, `thumb-${item.name}.jpg`);
      const e2eeAttachment = { ...keys, ...(thumbnail && { thumbnail }) };
      await steps.keep({ status: 'uploaded', metadata: { ...metadata, serverFileName, e2eeAttachment } });
    } else {
      const told = { onPrepare: between(begun, 50, steps.onProgress), onProgress: between(50, 100, steps.onProgress) };
      const { name: serverFileName } = await uploadMedia({ media: path, type: item.type || ANY_TYPE, ...told });
      await steps.keep({ status: 'uploaded', metadata: { ...metadata, serverFileName } });
    }
  } catch (failure) {
    if (failure instanceof SendFailure || isUnanswered(failure) || failure instanceof NotNow) throw failure;
    if (tellNoRoom(failure, 'your photos and files leave as soon as there is some.')) throw new NotNow('The device is full.');
    log.error('Error in handleUpload:', failure);
    throw new SendFailure('Failed to upload a media file.');
  } finally {
    await AttachmentEncryptionService.cleanupFile(temporary);
  }
}
