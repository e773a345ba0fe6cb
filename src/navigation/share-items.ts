import { settings } from '@/platform/basics/settings';
import { pathOfFile } from '@/platform/disk/file-address';

/** Something that another app shares: a text or a link, or a file. */
export type ShareItem = { source: 'external' | 'internal' } & (
  | { mimeType: 'text/plain'; data: string }
  | { mimeType: string; fileName?: string; address: string; isTemporary: boolean }
);

const text = (data: string): ShareItem => ({ mimeType: 'text/plain', data, source: 'external' });
const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** Anybody can write a share. It must not reach the app's own files: they would be sent, and deleted. */
function sourceIn(folder: string, file: Record<string, unknown>): { address: string; isTemporary: boolean } | undefined {
  for (const named of [file.tempPath, file.filePath]) {
    if (!isText(named)) continue;
    const path = pathOfFile(named);
    if (folder && path.startsWith(`${folder}/`) && !/(^|\/)\.\.?(\/|$)|%|\0/.test(path)) return { address: path, isTemporary: true };
  }
  // Android decodes the name of the app that is asked; no app writes its own in another way.
  const [, authority] = (isText(file.contentUri) && /^content:\/\/([^/?#%\\]+)\//i.exec(file.contentUri)) || [];
  const isOurs = authority?.toLowerCase().split('@').at(-1)?.startsWith(settings.applicationId);
  return authority && !isOurs ? { address: file.contentUri as string, isTemporary: false } : undefined;
}

function filesIn(json: string, folder: string): ShareItem[] | undefined {
  let list: unknown;
  try {
    list = JSON.parse(json);
  } catch {
    return undefined;
  }
  const isList = Array.isArray(list) && list.length > 0 && list.every((file) => typeof file === 'object' && file && !Array.isArray(file));
  if (!isList) return undefined;
  return (list as Record<string, unknown>[]).flatMap((file) => {
    // The words that came with them.
    if (isText(file.data)) return text(file.data);
    const source = sourceIn(folder, file);
    const mimeType = isText(file.mimeType) ? file.mimeType : 'application/octet-stream';
    return source ? { mimeType, ...(isText(file.fileName) && { fileName: file.fileName }), ...source, source: 'external' } : [];
  });
}

/** What Android's module hands over. A text may well begin like a list. */
export const itemsOfPayload = (payload: string, folder: string): ShareItem[] =>
  (payload.startsWith('[') && filesIn(payload, folder)) || [text(payload)];

/** What a link brings along: those of the share extension, and "/share" of a page. Nothing for any other link. */
export function itemsOfLink(url: string, folder: string): ShareItem[] | undefined {
  const link = /^mivra:\/\/\/?(?:actions\/)?share\/?(?:\?([^#]*))?(?:#|$)/i.exec(url);
  if (!link) return undefined;
  const values = new URLSearchParams(link[1]);
  const texts = [values.get('text'), values.get('url')].filter(isText);
  if (texts.length) return texts.map(text);
  return filesIn(values.get('images') ?? '', folder) ?? [];
}
