import { madeAt } from '@/platform/basics/ids';
import type { ChatMedia } from './chat-message';

export type FileType = 'document' | 'spreadsheet' | 'presentation' | 'pdf' | 'archive' | 'audio' | 'video' | 'code' | 'image' | 'unknown';

const extensions: [FileType, string][] = [
  ['document', 'doc docx txt rtf odt markdown md'],
  ['spreadsheet', 'xls xlsx csv ods'],
  ['presentation', 'ppt pptx odp'],
  ['pdf', 'pdf'],
  ['archive', 'zip rar 7z tar gz bz2'],
  ['audio', 'mp3 wav flac aac ogg m4a mpeg'],
  ['video', 'mp4 avi mkv mov wmv flv webm'],
  ['code', 'js ts jsx tsx html css scss json xml py java cpp c h php rb go rs swift'],
  ['image', 'jpg jpeg png gif bmp svg webp'],
];
const types = new Map(extensions.flatMap(([type, list]) => list.split(' ').map((extension) => [extension, type])));

/** Without the dot, in small letters; empty for a name without one. */
export const getFileExtension = (name: string) => (name.includes('.') ? name.slice(name.lastIndexOf('.') + 1).toLowerCase() : '');

export const getFileTypeFromExtension = (extension: string): FileType => types.get(extension.toLowerCase()) ?? 'unknown';

const SAYS_NOTHING = /^($|application\/octet-stream|binary\/)/;
const VIEWED: FileType[] = ['image', 'video', 'audio'];

/** What a file is: what its type says, and its name only where the type leaves it open. */
export function fileTypeOf({ type, name }: Pick<ChatMedia, 'type' | 'name'>): FileType {
  const mimeType = type.toLowerCase();
  const named = getFileTypeFromExtension(getFileExtension(name));
  for (const kind of VIEWED) if (mimeType.startsWith(`${kind}/`)) return kind;
  if (mimeType === 'application/pdf') return 'pdf';
  return VIEWED.includes(named) && !SAYS_NOTHING.test(mimeType) ? 'document' : named;
}

/** What was spoken into the app is called by its id; a song has a name that people know. */
export const isVoiceNote = ({ type, name }: Pick<ChatMedia, 'type' | 'name'>) =>
  type.startsWith('audio/') && (!name || madeAt(name) !== undefined);
