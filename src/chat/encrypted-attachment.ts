import type { ChatMedia } from './chat-message';

type FileKeys = {
  /** base64, as are the following two */
  key: string;
  iv: string;
  /** SHA-256 of the stored file */
  digest: string;
  fileName?: string;
};
export type EncryptedThumbnail = FileKeys & { serverFileName: string };
/** What it takes to open an attachment that the server keeps encrypted. Only encrypted messages may carry it. */
export type E2eeAttachmentInfo = FileKeys & { thumbnail?: EncryptedThumbnail };

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';
const hasKeys = (value: unknown): value is FileKeys => {
  const { key, iv, digest } = (value ?? {}) as Record<string, unknown>;
  return isText(key) && isText(iv) && isText(digest);
};

/** The keys of an encrypted attachment; nothing for a plain one. */
export function attachmentKeys(item: Pick<ChatMedia, 'metadata'>): E2eeAttachmentInfo | undefined {
  const info = item.metadata?.e2eeAttachment;
  if (!hasKeys(info)) return undefined;
  const { thumbnail, ...keys } = info as E2eeAttachmentInfo;
  return hasKeys(thumbnail) && isText(thumbnail.serverFileName) ? { ...keys, thumbnail } : keys;
}

export function withoutAttachmentKeys<Item extends Pick<ChatMedia, 'metadata'>>(item: Item): Item {
  const { e2eeAttachment: _, ...metadata } = item.metadata ?? {};
  return { ...item, metadata };
}
