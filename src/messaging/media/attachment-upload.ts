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
import { MediaProcessingService, nameOf, validateFileSize } from './media-processing';

const ANY_TYPE = 'application/octet-stream';

export type UploadSteps = {
  /** Keeps what is done, so that another try needn't do it again. */
  keep(changes: Partial<MessageMedia>): Promise<unknown>;
  onProgress(percent: number): void;
  /** Whoever takes the message back calls it off. */
  signal: AbortSignal;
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

/** The file that an attachment's upload reads. Fails when it can't be sent. */
async function resolveUploadSource({ url }: Pick<MessageMedia, 'url'>): Promise<string> {
  const path = pathOfFile(url ?? '');
  const size = await fileSystem.sizeOf(path);
  if (size === undefined) throw new SendFailure(`File not found at path: ${path}`);
  if (!validateFileSize(size)) throw new SendFailure(`File too large: ${Math.round(size / 1_048_576)}MB`);
  return path;
}

/** Whether a retry may succeed. */
const canWait = (failure: unknown) => isUnanswered(failure) || failure instanceof NotNow || isOutOfRoom(failure);

type Tell = UploadSteps['onProgress'];
/** Steps take their turn in the whole, from one percentage to another. */
const between = (from: number, to: number, tell: Tell) => (share: number) => tell(from + share * (to - from));

type Source = { path: string; mimeType: string; fileName: string };

/** Gives the file that the server gets, and how it is opened there when it is encrypted: each has a key of its own. */
async function encryptAttachmentIfNeeded({ path, mimeType, fileName }: Source, isEncrypted: boolean, onProgress: Tell) {
  if (!isEncrypted) return { media: path, type: mimeType };
  const encrypted = await AttachmentEncryptionService.encryptAttachment(path, mimeType, fileName, onProgress);
  return { media: encrypted.encryptedFilePath, type: ANY_TYPE, e2eeAttachment: descriptorOf(encrypted) };
}

/** Brings a file to the server. Gives how it is found and opened there. */
async function uploadMediaFile(source: Source, isEncrypted: boolean, begun: number, tell: Tell, signal: AbortSignal) {
  if (signal.aborted) throw new NotNow('The upload was called off.');
  const sealed = isEncrypted ? (begun + 50) / 2 : begun;
  const { media, type, e2eeAttachment } = await encryptAttachmentIfNeeded(source, isEncrypted, between(begun, sealed, tell));
  try {
    const { name } = await uploadMedia({ media, type, onPrepare: between(sealed, 50, tell), onProgress: between(50, 100, tell), signal });
    return { serverFileName: name, ...(e2eeAttachment && { e2eeAttachment }) };
  } finally {
    if (e2eeAttachment) await AttachmentEncryptionService.cleanupFile(media);
  }
}

/** Throws when offline, so that the preview is retried with its photo. Only where none can be made does a message go without one. */
async function uploadThumbnail(path: unknown, fileName: string, signal: AbortSignal) {
  if (typeof path !== 'string' || !path) return undefined;
  try {
    const source = { path: pathOfFile(path), mimeType: 'image/jpeg', fileName };
    const { serverFileName, e2eeAttachment } = await uploadMediaFile(source, true, 0, () => {}, signal);
    return { ...e2eeAttachment, serverFileName };
  } catch (failure) {
    if (canWait(failure)) throw failure;
    log.warn('[E2E] Thumbnail ciphertext upload failed, continuing without encrypted preview:', failure);
    return undefined;
  }
}

/** What is forwarded may never have been on this device: then it comes from where it was sent to. */
async function stageForwardedMedia(item: MessageMedia): Promise<{ item: MessageMedia; temporary?: string }> {
  const { isForwarded, originalUri } = item.metadata ?? {};
  if (!isForwarded) return { item };
  if (originalUri && (await fileSystem.sizeOf(pathOfFile(originalUri))) !== undefined) return { item };
  const temporary = await fetchAttachment(item);
  return { item: { ...item, metadata: { ...item.metadata, originalUri: addressOfFile(temporary) } }, temporary };
}

/** Makes what was picked quick to send. */
async function processed(item: MessageMedia, { keep, onProgress }: UploadSteps): Promise<MessageMedia> {
  // The keys of a forwarded file are its first sender's: they have opened it, and from here on it is a file of this device.
  const { isForwarded, e2eeAttachment: _, ...metadata } = item.metadata ?? {};
  const { originalUri, isProcessed } = metadata;
  if (!originalUri || (isProcessed && !isForwarded)) return item;
  onProgress(0);
  const make = isProcessed ? MediaProcessingService.processForwarded : MediaProcessingService.processShareIntentDirect;
  const made = await make(originalUri, item.name, item.type, (percent) => onProgress(percent / 4));
  const { width = item.metadata?.width, height = item.metadata?.height, thumbnailPath, stableFileName, duration, waveform } = made;
  const changes = {
    url: made.filePath,
    type: made.mimeType,
    name: nameOf(made, item.type),
    size: made.compressedSize,
    metadata: {
      ...metadata,
      ...{ isProcessed: true, originalUri: made.filePath, width, height, thumbnailPath, stableFileName },
      ...(duration && { duration, waveform }),
    },
  };
  // The picked copy stays: a message to several people has it too.
  await keep(changes);
  return { ...item, ...changes };
}

/** Brings one attachment to the server. Fails with a `SendFailure` when no other try will help. */
export async function handleUpload(picked: MessageMedia, isEncrypted: boolean, steps: UploadSteps): Promise<void> {
  let temporary: string | undefined;
  try {
    const source = await stageForwardedMedia(picked);
    temporary = source.temporary;
    const item = await processed(source.item, steps);
    const { e2eeAttachment: _, isForwarded: __, ...metadata } = item.metadata ?? {};
    const upload = { path: await resolveUploadSource(item), mimeType: item.type || ANY_TYPE, fileName: item.name };
    const begun = item === source.item ? 0 : 25;
    // An earlier try may have broken off at the preview.
    const earlier = isEncrypted && !picked.metadata?.isForwarded ? attachmentKeys(picked) : undefined;
    const sent = earlier
      ? { serverFileName: metadata.serverFileName, e2eeAttachment: earlier }
      : await uploadMediaFile(upload, isEncrypted, begun, steps.onProgress, steps.signal);
    if (!isEncrypted) return void (await steps.keep({ status: 'uploaded', metadata: { ...metadata, ...sent } }));
    if (!earlier && metadata.thumbnailPath) await steps.keep({ metadata: { ...metadata, ...sent } });
    const thumbnail = await uploadThumbnail(metadata.thumbnailPath, `thumb-${item.name}.jpg`, steps.signal);
    const e2eeAttachment = { ...sent.e2eeAttachment, ...(thumbnail && { thumbnail }) };
    await steps.keep({ status: 'uploaded', metadata: { ...metadata, ...sent, e2eeAttachment } });
  } catch (failure) {
    if (failure instanceof SendFailure || isUnanswered(failure) || failure instanceof NotNow) throw failure;
    if (tellNoRoom(failure, 'your photos and files leave as soon as there is some.')) throw new NotNow('The device is full.');
    log.error('Error in handleUpload:', failure);
    throw new SendFailure('Failed to upload a media file.');
  } finally {
    await AttachmentEncryptionService.cleanupFile(temporary);
  }
}
