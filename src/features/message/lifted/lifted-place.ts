/** heights, from top to bottom */
type Pieces = { bar: number; message: number; menu: number };
/** the part of the screen that the pieces may use */
type Room = { top: number; bottom: number };

export const GAP = 8;

export type LiftedPlace = {
  /** Whether bar and menu had to be laid over the message. */
  isCovered: boolean;
  /** Whether the screen is too low for the bar above the menu: it stands at its side. */
  isBeside: boolean;
  /** how far the message moves, positive downwards */
  shift: number;
  /** the upper edges of the bar and of the menu once it has moved */
  barTop: number;
  menuTop: number;
};

/**
 * Places the emoji bar above a lifted message and the menu below it. `top` is the message's upper edge; the message moves only as far as
 * the two need. One too tall for that stays where it is, and they cover part of it.
 */
export function placeLifted(top: number, { bar, message, menu }: Pieces, room: Room): LiftedPlace {
  const above = bar ? bar + GAP : 0;
  const below = menu + GAP;
  const bottom = top + message;
  const height = room.bottom - room.top;
  if (above + message + below > height) {
    const menuTop = Math.min(room.bottom - menu, bottom + GAP);
    const isBeside = above + menu > height;
    const barTop = isBeside ? menuTop : Math.max(room.top, Math.min(top, menuTop) - above);
    return { isCovered: true, isBeside, shift: 0, barTop, menuTop };
  }
  const shift = Math.max(0, room.top - (top - above)) || Math.min(0, room.bottom - (bottom + below));
  return { isCovered: false, isBeside: false, shift, barTop: top + shift - above, menuTop: bottom + shift + GAP };
}
