import type { ChatMedia } from '@/chat/chat-message';
import { attachmentKeys } from '@/chat/encrypted-attachment';
import { log } from '@/platform/basics/log';
import { settings } from '@/platform/basics/settings';

type Item = Pick<ChatMedia, 'name' | 'url' | 'metadata'>;

const ANSWER_MS = 15_000;

const onServer = (name: string) => `${settings.mediaUrl}/${encodeURIComponent(name)}`;

export const isGif = ({ metadata }: Pick<ChatMedia, 'metadata'>) => Boolean(metadata?.isGif);

export const isUploaded = ({ metadata }: Pick<ChatMedia, 'metadata'>) => typeof metadata?.serverFileName === 'string';

/** Where the server has an attachment. Whatever address came with it, no other host is ever asked for a file. */
export function serverAddress({ name, url, metadata }: Item): string {
  if (url?.startsWith(`${settings.mediaUrl}/`) && settings.mediaUrl) return url;
  return onServer(typeof metadata?.serverFileName === 'string' ? metadata.serverFileName : name);
}

/** Where the server has the preview of an encrypted attachment. */
export function previewOf(item: Item) {
  const thumbnail = attachmentKeys(item)?.thumbnail;
  return thumbnail && { ...thumbnail, address: onServer(thumbnail.serverFileName) };
}

/** Whether the server says "not now", and nothing about the file. */
export const isForNow = (status: number) => status >= 500 || [408, 425, 429].includes(status);

/** Nothing when nobody answers: that says nothing about the file. */
export async function checkServerMediaExists(address: string): Promise<boolean | undefined> {
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), ANSWER_MS);
  try {
    const { ok, status } = await fetch(address, { method: 'HEAD', signal: abort.signal });
    return ok ? true : isForNow(status) ? undefined : false;
  } catch (failure) {
    log.warn('[MediaFileUtils] Error checking server media:', failure);
    return undefined;
  } finally {
    clearTimeout(timer);
  }
}
