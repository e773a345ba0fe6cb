import type { Bytes } from '@/platform/crypto/crypto.types';
import type { Change, OpenedFile } from '@/platform/disk/file-system.types';
import { blanks, numberAt } from './film-boxes';
import { NAMES_PLACE, text } from './place-notes';

const [SEGMENT, TAGS, TAG, SIMPLE, NAME, WORDS, BINARY] = [0x18538067, 0x1254c367, 0x7373, 0x67c8, 0x45a3, 0x4487, 0x4485];
const [SUM, NOTHING] = [0xbf, 0xec];
const LONGEST_HEAD = 12;

/** How long a number is stands before its first bit. */
const widthAt = (bytes: Bytes, at: number) => Math.clz32(bytes[at] ?? 0) - 23;

/** What a part is called, and where what it holds begins and ends. One that was written live doesn't know its end. */
function partAt(bytes: Bytes, at: number) {
  const name = widthAt(bytes, at);
  const width = widthAt(bytes, at + name);
  const size = numberAt(bytes, at + name, width) - 2 ** (7 * width);
  const isKnown = width <= 8 && size < 2 ** (7 * width) - 1;
  return { id: numberAt(bytes, at, name), head: name + width, size: isKnown ? size : Number.POSITIVE_INFINITY };
}

/** Notes have names, and may have further notes in them. */
function inTags(bytes: Bytes, from: number, end: number): Change[] {
  const found: Change[] = [];
  let name = '';
  for (let at = from; at < end; ) {
    const { id, head, size } = partAt(bytes, at);
    const [start, next] = [at + head, Math.min(end, at + head + size)];
    if (id === TAG || id === SIMPLE) found.push(...inTags(bytes, start, next));
    else if (id === NAME) name = text(bytes, start, Math.min(100, next - start));
    else if ((id === WORDS || id === BINARY) && NAMES_PLACE.test(name)) found.push(...blanks({ at: start, size: next - start }));
    at = next;
  }
  return found;
}

/** What in a film of this kind, which tools make out of others, says where it was taken, blanked. */
export async function placesInMatroska(file: OpenedFile): Promise<Change[]> {
  const found: Change[] = [];
  for (let at = 0; at < file.size; ) {
    await file.seek(at);
    const { id, head, size } = partAt(await file.read(LONGEST_HEAD), 0);
    if (id === TAGS) {
      await file.seek(at + head);
      const bytes = await file.read(Math.min(size, file.size));
      const changes = inTags(bytes, 0, bytes.length);
      // The sum of all this would be wrong now.
      if (changes.length && bytes[0] === SUM) changes.push({ at: 0, bytes: Uint8Array.of(NOTHING) });
      for (const change of changes) found.push({ ...change, at: change.at + at + head });
    }
    at += head + (id === SEGMENT ? 0 : size);
  }
  return found;
}
