import { type UseMutationOptions, useMutation } from '@tanstack/react-query';
import { untilSilence } from '@/platform/basics/clock';
import { settings } from '@/platform/basics/settings';
import type { OnShare } from '@/platform/disk/file-system.types';
import { makeUploadBody } from '@/platform/transfer/upload-body';
import { apiClient } from './api-client';

const MUTATION = `mutation createChatMediaApp($media: String!, $type: String!) {
  createChatMediaApp(input: { media: $media, type: $type }) { name }
}`;
/** A slow line is no failure, a silent one is. */
const IDLE_MS = 30_000;
const LONGEST_MS = 24 * 3600 * 1000;

export type MediaUpload = {
  /** where the file lies; its content never passes the memory whole */
  media: string;
  /** the type under which the server keeps it */
  type: string;
  /** how much of it is ready to be sent, and how much has been */
  onPrepare?: OnShare;
  onProgress?: OnShare;
  /** calls it off */
  signal?: AbortSignal;
};
type StoredMedia = { name: string };
type Answer = { data?: { createChatMediaApp?: StoredMedia | null } | null; errors?: { message: string }[] };

async function uploadChatMedia({ media, type, onPrepare, onProgress, signal }: MediaUpload) {
  const before = `{"query":${JSON.stringify(MUTATION)},"variables":{"type":${JSON.stringify(type)},"media":"`;
  const body = await makeUploadBody(before, media, '"}}', onPrepare);
  const silence = untilSilence(IDLE_MS);
  if (signal?.aborted) silence.callOff();
  signal?.addEventListener('abort', silence.callOff);
  try {
    return await apiClient.post<Answer>(settings.graphqlUrl, body.data, {
      isReady: true,
      timeout: LONGEST_MS,
      signal: silence.signal,
      onSent(bytes) {
        silence.hear();
        onProgress?.(Math.min(1, bytes / body.size));
      },
    });
  } finally {
    silence.end();
    signal?.removeEventListener('abort', silence.callOff);
    await body.discard();
  }
}

/** Brings a file to the server. Gives its name there. */
export async function uploadMedia(upload: MediaUpload): Promise<StoredMedia> {
  const { data } = await uploadChatMedia(upload);
  const stored = data.data?.createChatMediaApp;
  if (!stored?.name) throw new Error(data.errors?.[0]?.message ?? 'The server did not take the file.');
  return stored;
}

type Options<Result> = Omit<UseMutationOptions<Result, Error, MediaUpload>, 'mutationFn' | 'mutationKey'>;

/** Gives the server's answer as it came: whether the file was taken is for the caller to read. @public */
export const useUploadChatMedia = (options: Options<Awaited<ReturnType<typeof uploadChatMedia>>> = {}) =>
  useMutation({ mutationKey: ['chat-media-upload'], mutationFn: uploadChatMedia, retry: 0, ...options });

/** For screens that upload a picture by themselves. Messages bring their attachments along, also when no screen is open. @public */
export const useUploadMedia = (options: Options<StoredMedia> = {}) =>
  useMutation({ mutationKey: ['upload-media'], mutationFn: uploadMedia, retry: 0, ...options });
