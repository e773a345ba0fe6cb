import type { ChatMedia } from '@/chat/chat-message';

type Item = Pick<ChatMedia, 'type' | 'metadata'>;

const WIDE = 1.77;
export const GAP = 4;
export const CURVE = 14;
/** so many are drawn; the last one counts the rest */
export const MOST_CELLS = 4;

const WIDEST = 320;
/** what stands beside a message's contents */
const MARGINS = 64;
/** How wide the attachments of a message are, and the words below them at most. */
export const widthInWindow = (width: number) => Math.min(WIDEST, Math.round(width * 0.75) - MARGINS);

const within = (ratio: number, least: number, most: number) => Math.min(most, Math.max(least, ratio));

function ratioOf({ type, metadata }: Item): number {
  const [width, height] = [Number(metadata?.width), Number(metadata?.height)];
  if (width && height) return within(width / height, 0.5, 2);
  return type.startsWith('video/') ? WIDE : 1;
}

/** The width of a whole grid over its height. A few items make a square, more follow the shape of the first four. */
export function gridRatio(media: Item[]): number {
  if (media.length < MOST_CELLS) return 1;
  const first = media.slice(0, MOST_CELLS);
  return within(first.reduce((sum, item) => sum + ratioOf(item), 0) / first.length, 0.8, 1.3);
}

/** A place in the grid in shares of its width and height; the gaps are taken off by whoever draws it. */
export type Cell = { left: number; top: number; width: number; height: number };

const LEFT_OF_THREE = 0.58;
const layouts: Cell[][] = [
  [{ left: 0, top: 0, width: 1, height: 1 }],
  [
    { left: 0, top: 0, width: 0.5, height: 1 },
    { left: 0.5, top: 0, width: 0.5, height: 1 },
  ],
  [
    { left: 0, top: 0, width: LEFT_OF_THREE, height: 1 },
    { left: LEFT_OF_THREE, top: 0, width: 1 - LEFT_OF_THREE, height: 0.5 },
    { left: LEFT_OF_THREE, top: 0.5, width: 1 - LEFT_OF_THREE, height: 0.5 },
  ],
  [
    { left: 0, top: 0, width: 0.5, height: 0.5 },
    { left: 0.5, top: 0, width: 0.5, height: 0.5 },
    { left: 0, top: 0.5, width: 0.5, height: 0.5 },
    { left: 0.5, top: 0.5, width: 0.5, height: 0.5 },
  ],
];

/** Where the items of a grid of this size lie, with the gaps between them; only the grid's own corners are round. */
export function placeCells(count: number, width: number, height: number) {
  return (layouts[Math.min(count, MOST_CELLS) - 1] ?? []).map((cell) => {
    const isAtEnd = cell.left + cell.width > 0.99;
    const isAtBottom = cell.top + cell.height > 0.99;
    const left = cell.left && cell.left * (width - GAP) + GAP;
    const top = cell.top && cell.top * (height - GAP) + GAP;
    return {
      left,
      top,
      width: (isAtEnd ? width : cell.width * (width - GAP)) - left,
      height: (isAtBottom ? height : cell.height * (height - GAP)) - top,
      borderTopLeftRadius: !cell.left && !cell.top ? CURVE : 0,
      borderTopRightRadius: isAtEnd && !cell.top ? CURVE : 0,
      borderBottomLeftRadius: !cell.left && isAtBottom ? CURVE : 0,
      borderBottomRightRadius: isAtEnd && isAtBottom ? CURVE : 0,
    };
  });
}
