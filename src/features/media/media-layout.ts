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

type Kind = 'image' | 'video' | 'unknown';
export const getMediaType = ({ type }: Pick<Item, 'type'>): Kind =>
  type.startsWith('image/') ? 'image' : type.startsWith('video/') ? 'video' : 'unknown';

/** Width over height; nothing where they aren't known. */
export function getMediaAspectRatio({ metadata }: Pick<Item, 'metadata'>): number | undefined {
  const [width, height] = [Number(metadata?.width), Number(metadata?.height)];
  return width && height ? width / height : undefined;
}

export const clampAspectRatio = (ratio: number, least = 0.3, most = 4) => Math.min(most, Math.max(least, ratio));
/** @public */
export const clampVideoAspectRatio = (ratio: number, least = 0.5, most = 2.5) => clampAspectRatio(ratio, least, most);

const usualRatio = (item: Item) => (getMediaType(item) === 'video' ? WIDE : 1);

/** A few items make a square, more follow the shape of the first four. */
export function calculateFourPlusMediaAspectRatio(media: Item[]): { containerRatio: number; itemRatios: number[] } {
  if (media.length < MOST_CELLS) return { containerRatio: 1, itemRatios: [...media.map(usualRatio), 1, 1, 1, 1].slice(0, MOST_CELLS) };
  const itemRatios = media.slice(0, MOST_CELLS).map((item) => {
    const ratio = getMediaAspectRatio(item);
    return ratio ? clampAspectRatio(ratio, 0.5, 2) : usualRatio(item);
  });
  return { containerRatio: clampAspectRatio(itemRatios.reduce((sum, ratio) => sum + ratio) / MOST_CELLS, 0.8, 1.3), itemRatios };
}

/** The shape of a whole grid, and of what its cells show. */
export function getGridDimensions(media: Item[]): { containerAspectRatio: number; itemAspectRatios: number[] } {
  const { containerRatio, itemRatios } = calculateFourPlusMediaAspectRatio(media);
  return { containerAspectRatio: containerRatio, itemAspectRatios: itemRatios };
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
