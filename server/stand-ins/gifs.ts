import { type Draw, gifFile } from './gif-file';

const [WIDTH, HEIGHT, FRAMES, DELAY] = [200, 140, 16, 8];
const [MIDDLE_X, MIDDLE_Y] = [WIDTH / 2, HEIGHT / 2];
const turn = (frame: number) => (frame / FRAMES) * 2 * Math.PI;
const isIn = (x: number, y: number, radius: number) => x * x + y * y < radius * radius;

const isHeart = (x: number, y: number) => (x * x + y * y - 1) ** 3 - x * x * y ** 3 < 0;
const isStar = (x: number, y: number, angle: number) => {
  const point = (((Math.atan2(y, x) + angle) / (2 * Math.PI)) * 5) % 1;
  return Math.hypot(x, y) < 28 + 30 * Math.abs(((point + 1) % 1) * 2 - 1);
};

/** What moves; 0 is the ground, 1 and 2 the colours in front. */
const films: Record<string, Draw> = {
  'beating heart': (x, y, frame) => {
    const size = 42 + 8 * Math.sin(turn(frame));
    return isHeart((x - MIDDLE_X) / size, (MIDDLE_Y - y + 6) / size) ? 1 : 0;
  },
  'spinning star': (x, y, frame) => (isStar(x - MIDDLE_X, y - MIDDLE_Y, turn(frame) / 5) ? 1 : 0),
  'bouncing ball': (x, y, frame) => {
    const height = 70 * Math.abs(Math.sin(turn(frame) / 2));
    if (isIn(x - MIDDLE_X, y - (112 - height), 20)) return 1;
    return isIn((x - MIDDLE_X) / 2, y - 134, 12 - height / 10) ? 2 : 0;
  },
  'rolling waves': (x, y, frame) => {
    const wave = (step: number) => 9 * Math.sin(x / 16 + step * turn(frame));
    return y > 95 + wave(-1) ? 1 : y > 70 + wave(1) ? 2 : 0;
  },
  'happy face': (x, y, frame) => {
    const [left, top] = [x - MIDDLE_X, y - MIDDLE_Y - 5 * Math.sin(turn(frame))];
    const isEye = isIn(Math.abs(left) - 18, (top + 14) / (frame % 8 ? 1 : 0.2), 6);
    const isMouth = top > 8 && isIn(left, top - 6, 27) && !isIn(left, top - 2, 22);
    return isIn(left, top, 52) ? (isEye || isMouth ? 2 : 1) : 0;
  },
  'falling confetti': (x, y, frame) => {
    const [column, row] = [Math.floor(x / 20), Math.floor((y - (frame * HEIGHT) / FRAMES + 2 * HEIGHT) / 20) % 7];
    const speck = (column * 7 + row * 13) % 5;
    return isIn((x % 20) - 10, ((y - (frame * HEIGHT) / FRAMES + 2 * HEIGHT) % 20) - 10, 5) && speck < 3 ? speck + 1 : 0;
  },
};

/** ground, front, second front, third */
const paints: Record<string, string[]> = {
  sunny: ['#fff3cd', '#f59f00', '#7c4a03', '#e8590c'],
  rosy: ['#ffe3ec', '#e64980', '#862e4c', '#f783ac'],
  cool: ['#d0ebff', '#1c7ed6', '#0b3d66', '#74c0fc'],
  night: ['#1a1b2e', '#ffd43b', '#845ef7', '#63e6be'],
};

const entries = Object.keys(films).flatMap((film) => Object.keys(paints).map((paint) => ({ film, paint, title: `${paint} ${film}` })));
const files = new Map<string, Buffer>();

/** The file of this name. Each is drawn when somebody first wants it. */
export function gifNamed(name: string): Buffer | undefined {
  const entry = entries.findIndex(({ title }) => `${title.replaceAll(' ', '-')}.gif` === name);
  const { film = '', paint = '' } = entries[entry] ?? {};
  const [draw, colors] = [films[film], paints[paint]];
  if (!draw || !colors) return undefined;
  const file = files.get(name) ?? gifFile({ width: WIDTH, height: HEIGHT, frames: FRAMES, delay: DELAY, colors, draw });
  files.set(name, file);
  return file;
}

/** Answers as Tenor does: all of them, or those whose titles have every word. */
export function findGifs(query: URLSearchParams, address: string) {
  const words = (query.get('q') ?? '').toLowerCase().split(/\s+/).filter(Boolean);
  const from = Number(query.get('pos')) || 0;
  const found = entries.filter(({ title }) => words.every((word) => title.includes(word)));
  return {
    results: found.slice(from, from + (Number(query.get('limit')) || 20)).map(({ title }) => {
      const url = `${address}/${title.replaceAll(' ', '-')}.gif`;
      const format = { url, dims: [WIDTH, HEIGHT], duration: (FRAMES * DELAY) / 100 };
      return { id: title.replaceAll(' ', '-'), content_description: title, media_formats: { tinygif: format, preview: format } };
    }),
  };
}
