/** One colour of a small table for each point of a picture. */
export type Draw = (x: number, y: number, frame: number) => number;

type Film = { width: number; height: number; frames: number; delay: number; colors: string[]; draw: Draw };

const word = (value: number) => [value & 255, value >> 8];
const BITS = 3;

/** LZW as GIF wants it: codes of growing length, the lowest bits first. */
function compress(points: number[]): number[] {
  const [clear, end] = [1 << BITS, (1 << BITS) + 1];
  const bytes: number[] = [];
  let [held, count, length] = [0, 0, BITS + 1];
  const put = (code: number) => {
    held |= code << count;
    count += length;
    for (; count >= 8; count -= 8, held >>>= 8) bytes.push(held & 255);
  };
  let known = new Map<number, number>();
  let prefix = points[0] ?? 0;
  put(clear);
  for (const point of points.slice(1)) {
    const pair = (prefix << 8) | point;
    const code = known.get(pair);
    if (code !== undefined) {
      prefix = code;
      continue;
    }
    put(prefix);
    const next = end + 1 + known.size;
    if (next < 4096) {
      known.set(pair, next);
      if (next === 1 << length) length++;
    } else {
      put(clear);
      known = new Map();
      length = BITS + 1;
    }
    prefix = point;
  }
  put(prefix);
  put(end);
  if (count) bytes.push(held & 255);
  return bytes;
}

/** A film of eight colours that runs for ever. */
export function gifFile({ width, height, frames, delay, colors, draw }: Film): Buffer {
  const table = Array.from({ length: 1 << BITS }, (_, at) => [...Buffer.from((colors[at] ?? '#000000').slice(1), 'hex')]).flat();
  const parts = [Buffer.from('GIF89a'), Buffer.from([...word(width), ...word(height), 0x80 | (BITS - 1), 0, 0, ...table])];
  parts.push(Buffer.from([0x21, 0xff, 11]), Buffer.from('NETSCAPE2.0'), Buffer.from([3, 1, 0, 0, 0]));
  for (let frame = 0; frame < frames; frame++) {
    const points = Array.from({ length: width * height }, (_, at) => draw(at % width, Math.floor(at / width), frame));
    parts.push(Buffer.from([0x21, 0xf9, 4, 4, ...word(delay), 0, 0, 0x2c, 0, 0, 0, 0, ...word(width), ...word(height), 0, BITS]));
    const bytes = compress(points);
    for (let at = 0; at < bytes.length; at += 255)
      parts.push(Buffer.from([Math.min(255, bytes.length - at), ...bytes.slice(at, at + 255)]));
    parts.push(Buffer.from([0]));
  }
  return Buffer.concat([...parts, Buffer.from([0x3b])]);
}
