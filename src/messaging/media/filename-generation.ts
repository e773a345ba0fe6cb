import type { ChatMedia } from '@/chat/chat-message';
import { clock } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';

/** What files of each type are called; types that aren't here take the second half of their own name when it is short. */
const extensions: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/png': 'png',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/bmp': 'bmp',
  'image/tiff': 'tiff',
  'image/svg+xml': 'svg',
  'video/mp4': 'mp4',
  'video/quicktime': 'mov',
  'video/x-msvideo': 'avi',
  'video/webm': 'webm',
  'video/ogg': 'ogv',
  'video/3gpp': '3gp',
  'audio/mpeg': 'mp3',
  'audio/wav': 'wav',
  'audio/aac': 'aac',
  'audio/ogg': 'ogg',
  'audio/webm': 'weba',
  'audio/flac': 'flac',
  'audio/x-m4a': 'm4a',
  'application/pdf': 'pdf',
  'application/msword': 'doc',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'docx',
  'application/vnd.ms-excel': 'xls',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'xlsx',
  'application/vnd.ms-powerpoint': 'ppt',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': 'pptx',
  'text/plain': 'txt',
  'text/csv': 'csv',
  'application/json': 'json',
  'application/xml': 'xml',
  'text/html': 'html',
  'application/zip': 'zip',
  'application/x-rar-compressed': 'rar',
  'application/x-7z-compressed': '7z',
  'application/x-tar': 'tar',
  'application/gzip': 'gz',
};

const SHORT = /^[a-z\d]{1,4}$/i;

/** A short text that tells ids apart. */
function hashString(text: string): string {
  let hash = 0;
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) | 0;
  return Math.abs(hash).toString(36);
}

function getFilenamePrefix(mimeType: string): 'IMG' | 'VID' | 'AUD' | 'DOC' {
  if (mimeType.startsWith('image/')) return 'IMG';
  if (mimeType.startsWith('video/')) return 'VID';
  return mimeType.startsWith('audio/') ? 'AUD' : 'DOC';
}

function getFileExtension(name: string, mimeType: string): string {
  const ending = name.includes('.') ? name.slice(name.lastIndexOf('.') + 1) : '';
  if (SHORT.test(ending)) return ending.toLowerCase();
  const known = extensions[mimeType.toLowerCase()];
  const subtype = mimeType.split('/')[1] ?? '';
  return known ?? (SHORT.test(subtype) ? subtype.toLowerCase() : 'bin');
}

function generated(mediaId: string, name: string, mimeType: string, idLetters: number, hashLetters: number): string {
  const date = clock.iso().slice(0, 10).replaceAll('-', '');
  const id = newId().slice(0, idLetters) + hashString(mediaId).slice(0, hashLetters);
  return `${getFilenamePrefix(mimeType)}-${date}-${id}.${getFileExtension(name, mimeType)}`;
}

/** Names for stored attachments: a person finds them by kind and day, and none says what its sender called it. */
export const FilenameGenerationService = {
  generateSenderFilename: (mediaId: string, name: string, mimeType: string) => generated(mediaId, name, mimeType, 6, 2),
  generateReceiverFilename: ({ id, name, type }: Pick<ChatMedia, 'id' | 'name' | 'type'>) => generated(id, name, type, 12, 4),
  hashString,
  getFilenamePrefix,
  getFileExtension,
};
