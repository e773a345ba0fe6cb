const MOST_BYTES = 200;
const bytesOf = (text: string) => new TextEncoder().encode(text).length;

/** Cuts whole characters off until the text fits. */
function fitted(text: string, most: number): string {
  const letters = [...text];
  let left = most;
  const end = letters.findIndex((letter) => {
    left -= bytesOf(letter);
    return left < 0;
  });
  return end < 0 ? text : letters.slice(0, end).join('');
}

/**
 * What somebody calls a file, as a name and nothing more: the last part of a path, without signs that file systems refuse or that turn
 * the text around, and short enough for all of them. Its extension stays.
 */
export function fileNameOf(text: string): string {
  const last = text.slice(Math.max(text.lastIndexOf('/'), text.lastIndexOf('\\')) + 1);
  const name = last
    .replace(/[\p{Cc}\p{Cs}\u061c\u200e\u200f\u2028-\u202e\u2066-\u2069]/gu, '')
    .replace(/[<>:"|?*]/g, '_')
    .trim();
  if (/^\.*$/.test(name)) return 'file';
  if (bytesOf(name) <= MOST_BYTES) return name;
  const [extension = ''] = /\.[^.]{1,16}$/.exec(name) ?? [];
  return fitted(name.slice(0, name.length - extension.length), MOST_BYTES - bytesOf(extension)) + extension;
}
