import type { Bytes } from '@/platform/crypto/crypto.types';
import type { Change, OpenedFile } from '@/platform/disk/file-system.types';
import {
  type Box,
  blanks,
  boxesIn,
  emptied,
  headOf,
  inside,
  joined,
  numberAt,
  type Range,
  samplesOf,
  samplesOfFragment,
} from './film-boxes';
import { blanksFor, NAMES_PLACE, text } from './place-notes';

const PICTURE_BRAND = /^....ftyp(hei|hev|mif1|msf1|avi[fs]|crx)/s;
/** Older cameras begin with the film itself. Nor is a text a film that begins with "The free". */
const BEGINNING = /^[^\t\n\r -\xff]...(ftyp|moov|mdat|wide|skip|free|pnot)/s;

/** Whether a file's first twelve letters are a film's. Photos of newer phones are built in the same way. */
export const isFilm = (beginning: string) => BEGINNING.test(beginning) && !PICTURE_BRAND.test(beginning);

// What players need or show. All else is a camera's own, and nobody knows all the ways in which cameras write down where they were.
const IN_FILE = 'ftyp styp moov moof mdat mfra sidx ssix pdin prft wide pnot PICT'.split(' ');
const IN_FILM = 'mvhd mvex iods pssh cmov rmra clip ctab'.split(' ');
const IN_NOTES = 'name titl auth perf gnre dscp cprt albm yrrc rtng clsf kywd chpl hnti hinf tsel kind ludt elng'.split(' ');
const IN_LIST = 'hdlr keys ctry lang'.split(' ');
const PLAYED = 'vide soun tmcd hint pict auxv'.split(' ');
const READ = 'text sbtl subt subp clcp'.split(' ');

/** Drones write their flight as subtitles. */
const TELLS_PLACE = /(gps|lat|latitude|lon|longitude)\W{0,3}-?\d+\.\d\d|\$G[PN](GGA|RMC)/i;
/** How a film that is to be seen all around says so. */
const ALL_AROUND = '\xff\xcc\x82\x63\xf8\x55\x4a\x93\x88\x14\x58\x7a\x02\x52\x1f\xdd';

const textIn = (bytes: Bytes, box: Box | undefined) => (box ? text(bytes, box.from, Math.min(1000, box.end - box.from)) : '');

/** A list of notes: what is called like a place is blanked. */
function inList(bytes: Bytes, list: Box): Change[] {
  // Some begin with four bytes more.
  const from = text(bytes, list.from + 4, 4) === 'hdlr' ? list.from : list.from + 4;
  const boxes = boxesIn(bytes, from, list.end);
  const keys = boxes.find(({ type }) => type === 'keys');
  const names = keys ? boxesIn(bytes, keys.from + 8, keys.end).map((key) => textIn(bytes, key)) : [];
  return boxes.flatMap((box) => {
    if (box.type !== 'ilst') return IN_LIST.includes(box.type) ? [] : emptied(box);
    return boxesIn(bytes, box.from, box.end).flatMap((note) => {
      const name = `${note.type} ${names[numberAt(bytes, note.at + 4) - 1]} ${textIn(bytes, inside(bytes, note, 'name'))}`;
      const values = boxesIn(bytes, note.from, note.end).filter(({ type }) => type === 'data' && NAMES_PLACE.test(name));
      return values.flatMap(({ from, end }) => blanks({ at: from + 8, size: end - from - 8 }));
    });
  });
}

/** What is noted about the film or one of its tracks. */
function inNotes(bytes: Bytes, notes: Box): Change[] {
  const written = blanksFor(bytes.subarray(notes.from, notes.end)).map((change) => ({ ...change, at: change.at + notes.from }));
  if (notes.type === 'meta') return [...written, ...inList(bytes, notes)];
  const named = boxesIn(bytes, notes.from, notes.end).flatMap((note) => {
    if (note.type === 'meta') return inList(bytes, note);
    const isKept = IN_NOTES.includes(note.type) || (note.type.startsWith('\xa9') && !NAMES_PLACE.test(note.type));
    return isKept ? [] : emptied(note);
  });
  return [...written, ...named];
}

/** Cameras in cars put a note between the pictures every second, and list where. */
const listedNotes = (bytes: Bytes, { from, end }: Box): Range[] =>
  Array.from({ length: Math.min(numberAt(bytes, from + 4), Math.max(0, Math.floor((end - from - 8) / 8))) }, (_, number) => ({
    at: numberAt(bytes, from + 8 + number * 8),
    size: numberAt(bytes, from + 12 + number * 8),
  }));

/** What in a film says where it was taken, blanked. */
export async function placesInFilm(file: OpenedFile): Promise<Change[]> {
  const changes: Change[] = [];
  /** tracks that note where the camera was while it filmed, those with words, and how much each track writes at a time */
  const logs = new Set<number>();
  const words = new Set<number>();
  const sizes = new Map<number, number>();

  const read = async ({ at, size }: Range) => {
    await file.seek(at);
    return file.read(size);
  };
  const places: Range[] = [];
  const blank = (ranges: Range[]) => {
    for (const { at, size } of ranges) places.push({ at, size: Math.min(size, file.size - at) });
  };

  const tellsPlace = async (words: Range[]) => {
    for (const { at, size } of words.slice(0, 20)) {
      const bytes = await read({ at, size: Math.min(size, 4096) });
      if (TELLS_PLACE.test(text(bytes, 0, bytes.length))) return true;
    }
    return false;
  };
  const inTrack = async (bytes: Bytes, track: Box): Promise<Change[]> => {
    const handler = textIn(bytes, inside(bytes, track, 'mdia', 'hdlr')).slice(8, 12);
    if (!PLAYED.includes(handler)) {
      const samples = samplesOf(bytes, track);
      const isLog = !READ.includes(handler) || (await tellsPlace(samples));
      const head = inside(bytes, track, 'tkhd');
      if (head) (isLog ? logs : words).add(numberAt(bytes, head.from + (bytes[head.from] === 1 ? 20 : 12)));
      if (isLog) {
        blank(samples);
        return emptied(track);
      }
    }
    return boxesIn(bytes, track.from, track.end).flatMap((part) => {
      if (part.type === 'udta' || part.type === 'meta') return inNotes(bytes, part);
      return part.type === 'uuid' && text(bytes, part.from, 16) !== ALL_AROUND ? emptied(part) : [];
    });
  };
  const inWhole = async (bytes: Bytes, part: Box) => {
    if (part.type === 'trak') return inTrack(bytes, part);
    if (part.type === 'udta' || part.type === 'meta') return inNotes(bytes, part);
    if (part.type === 'gps ') blank(listedNotes(bytes, part));
    for (const { type, from } of part.type === 'mvex' ? boxesIn(bytes, part.from, part.end) : [])
      if (type === 'trex') sizes.set(numberAt(bytes, from + 4), numberAt(bytes, from + 16));
    return IN_FILM.includes(part.type) ? [] : emptied(part);
  };

  let isWhole = false;
  for (let at = 0; at < file.size; ) {
    const { type, head, size } = headOf(await read({ at, size: 16 }), 0, file.size - at);
    const end = size ? Math.min(file.size, at + size) : file.size;
    const isPart = size > 0 && at + size <= file.size;
    isWhole ||= type === 'moov';
    if (type === 'moov' || (type === 'moof' && logs.size + words.size > 0)) {
      const bytes = await read({ at, size: end - at });
      const whole = { type, at: 0, from: head, end: bytes.length };
      if (type === 'moof') {
        for (const range of samplesOfFragment(bytes, whole, at, sizes))
          if (logs.has(range.track) || (words.has(range.track) && (await tellsPlace([range])))) blank([range]);
      } else
        for (const part of boxesIn(bytes, whole.from, whole.end))
          for (const change of await inWhole(bytes, part)) changes.push({ ...change, at: change.at + at });
      // After the last part some cameras add notes that are no part themselves.
    } else if (!IN_FILE.includes(type))
      changes.push(...(isPart ? emptied({ type, at, from: at + head, end }) : blanks({ at, size: end - at })));
    at = end;
  }
  // Whatever else is built in this way stays as it is.
  return isWhole ? [...joined(places).flatMap(blanks), ...changes] : [];
}
