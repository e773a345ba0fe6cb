import type { Bytes } from '@/platform/crypto/crypto.types';
import type { Change } from '@/platform/disk/file-system.types';
import { text } from './place-notes';

/** One part of a film: its kind, and where it, what it holds and its end lie among the bytes. */
export type Box = { type: string; at: number; from: number; end: number };
/** Bytes of the film's file. */
export type Range = { at: number; size: number };

/** Beyond the end stands nothing: a broken film is read as far as it goes. */
export function numberAt(bytes: Bytes, at: number, length = 4): number {
  let value = 0;
  for (let place = at; place < at + length; place++) value = value * 256 + (bytes[place] ?? 0);
  return value;
}

/** What begins at a place, as its first sixteen bytes say. Its size is 0 when that is no part. */
export function headOf(head: Bytes, at: number, most: number) {
  const short = numberAt(head, at);
  const isLong = short === 1;
  const size = isLong ? numberAt(head, at + 8, 8) : short || most;
  return { type: text(head, at + 4, 4), head: isLong ? 16 : 8, size: size < 8 ? 0 : size };
}

/** The parts that stand one after the other between two places. */
export function boxesIn(bytes: Bytes, from: number, end: number): Box[] {
  const found: Box[] = [];
  for (let at = from; at + 8 <= end; ) {
    const { type, head, size } = headOf(bytes, at, end - at);
    if (!size) break;
    const box = { type, at, from: Math.min(end, at + head), end: Math.min(end, at + size) };
    found.push(box);
    at = box.end;
  }
  return found;
}

export const inside = (bytes: Bytes, box: Box, ...path: string[]): Box | undefined =>
  path.reduce<Box | undefined>((outer, type) => outer && boxesIn(bytes, outer.from, outer.end).find((inner) => inner.type === type), box);

/** The same bytes, each named once: a broken film has its whole content in each of a million places. */
export function joined(ranges: Range[]): Range[] {
  const apart: Range[] = [];
  for (const { at, size } of ranges.sort((one, other) => one.at - other.at)) {
    const last = apart.at(-1);
    if (last && at <= last.at + last.size) last.size = Math.max(last.size, at + size - last.at);
    else if (size > 0) apart.push({ at, size });
  }
  return apart;
}

const ZEROS = new Uint8Array(1 << 16);
/** However much it is, it takes no memory. */
export function blanks({ at, size }: Range): Change[] {
  const pieces = Array.from({ length: Math.ceil(Math.max(0, size) / ZEROS.length) }, (_, number) => number * ZEROS.length);
  return pieces.map((start) => ({ at: at + start, bytes: ZEROS.subarray(0, Math.min(ZEROS.length, size - start)) }));
}

/** Players pass over it, and all that follows keeps its place. */
export const emptied = ({ at, from, end }: Box): Change[] => [
  { at: at + 4, bytes: Uint8Array.from('free', (letter) => letter.charCodeAt(0)) },
  ...blanks({ at: from, size: end - from }),
];

/** A list of numbers: how many there are at most, where they take `step` bytes each. */
const countIn = (bytes: Bytes, { end }: Box, count: number, first: number, step: number) =>
  Math.min(numberAt(bytes, count), Math.max(0, Math.floor((end - first) / step)));

/** Where what a track shows or says lies in the file, by the tables that players find it with. */
export function samplesOf(bytes: Bytes, track: Box): Range[] {
  const table = inside(bytes, track, 'mdia', 'minf', 'stbl');
  const boxes = table ? boxesIn(bytes, table.from, table.end) : [];
  const find = (...types: string[]) => boxes.find(({ type }) => types.includes(type));
  const [sizes, runs, places] = [find('stsz', 'stz2'), find('stsc'), find('stco', 'co64')];
  if (!sizes || !runs || !places) return [];
  const same = sizes.type === 'stsz' ? numberAt(bytes, sizes.from + 4) : 0;
  const bits = sizes.type === 'stsz' ? 32 : numberAt(bytes, sizes.from + 7, 1);
  const sizeOf = (sample: number) => {
    if (bits >= 8) return numberAt(bytes, sizes.from + 12 + (sample * bits) / 8, bits / 8);
    const both = numberAt(bytes, sizes.from + 12 + (sample >> 1), 1);
    return sample % 2 ? both & 15 : both >> 4;
  };
  const all = same ? numberAt(bytes, sizes.from + 8) : countIn(bytes, sizes, sizes.from + 8, sizes.from + 12, bits / 8);
  const changes = countIn(bytes, runs, runs.from + 4, runs.from + 8, 12);
  const width = places.type === 'stco' ? 4 : 8;
  const ranges: Range[] = [];
  let sample = 0;
  let run = 0;
  for (let chunk = 0; chunk < countIn(bytes, places, places.from + 4, places.from + 8, width) && sample < all; chunk++) {
    if (run + 1 < changes && numberAt(bytes, runs.from + 8 + (run + 1) * 12) <= chunk + 1) run++;
    const end = Math.min(all, sample + numberAt(bytes, runs.from + 12 + run * 12));
    // Of one size there may be billions, or so a broken film says.
    let size = same * (end - sample);
    for (; !same && sample < end; sample++) size += sizeOf(sample);
    sample = end;
    ranges.push({ at: numberAt(bytes, places.from + 8 + chunk * width, width), size });
  }
  return ranges;
}

const FROM_FRAGMENT = 0x20000;

/** The same in one fragment of a film that was written while it was recorded. `sizes` has what each track's samples usually take. */
export function samplesOfFragment(bytes: Bytes, fragment: Box, start: number, sizes: Map<number, number>) {
  const ranges: (Range & { track: number })[] = [];
  let end = start;
  for (const part of boxesIn(bytes, fragment.from, fragment.end).filter(({ type }) => type === 'traf')) {
    const head = inside(bytes, part, 'tfhd');
    if (!head) continue;
    const flags = numberAt(bytes, head.from);
    const track = numberAt(bytes, head.from + 4);
    // What isn't said takes no room.
    const sizeAt = head.from + 8 + (flags & 1 ? 8 : 0) + (flags & 2 ? 4 : 0) + (flags & 8 ? 4 : 0);
    const usual = flags & 0x10 ? numberAt(bytes, sizeAt) : (sizes.get(track) ?? 0);
    const base = flags & 1 ? numberAt(bytes, head.from + 8, 8) : flags & FROM_FRAGMENT ? start : end;
    end = base;
    for (const run of boxesIn(bytes, part.from, part.end).filter(({ type }) => type === 'trun')) {
      const has = numberAt(bytes, run.from);
      if (has & 1) end = base + (numberAt(bytes, run.from + 8) | 0);
      const first = run.from + 8 + (has & 1 ? 4 : 0) + (has & 4 ? 4 : 0);
      const step = [0x100, 0x200, 0x400, 0x800].reduce((sum, bit) => sum + (has & bit ? 4 : 0), 0);
      let size = has & 0x200 ? 0 : usual * numberAt(bytes, run.from + 4);
      if (has & 0x200)
        for (let sample = countIn(bytes, run, run.from + 4, first, step); sample > 0; sample--)
          size += numberAt(bytes, first + (sample - 1) * step + (has & 0x100 ? 4 : 0));
      ranges.push({ track, at: end, size });
      end += size;
    }
  }
  return ranges;
}
