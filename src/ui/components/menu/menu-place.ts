export type Rect = { x: number; y: number; width: number; height: number };
export type Placement = 'auto' | 'bottom-left' | 'bottom-right' | 'top-left' | 'top-right';

/** The window and what system bars cover at its top and bottom. */
type Room = { width: number; height: number; top: number; bottom: number };

const GAP = 12;
const EDGE = 16;
const TALLEST = 300;

type Place = {
  left?: number;
  right?: number;
  top?: number;
  bottom?: number;
  minWidth: number;
  maxWidth: number;
  maxHeight: number;
  transformOrigin: string;
};

/**
 * Where a menu of a height stands, as distances from the window's edges. It opens below its trigger, or above it when asked to or when
 * it has too little room below; it never covers the trigger and never reaches past the window.
 */
export function placeMenu(trigger: Rect, room: Room, height: number, minWidth: number, maxWidth: number, placement: Placement): Place {
  const usual = Math.min(maxWidth, Math.max(minWidth, trigger.width));
  const above = trigger.y - GAP - EDGE - room.top;
  const below = room.height - trigger.y - trigger.height - GAP - EDGE - room.bottom;
  const prefersTop = placement === 'top-left' || placement === 'top-right';
  const [wanted, other] = prefersTop ? [above, below] : [below, above];
  const opensUp = wanted < Math.min(height, TALLEST) && other > wanted ? !prefersTop : prefersTop;

  const isRight = placement.endsWith('right') || (placement === 'auto' && room.width - trigger.x < usual + EDGE);
  const anchor = isRight ? room.width - trigger.x - trigger.width : trigger.x;
  const margin = Math.max(EDGE, Math.min(anchor, room.width - usual - EDGE));
  return {
    [isRight ? 'right' : 'left']: margin,
    ...(opensUp ? { bottom: room.height - trigger.y + GAP } : { top: trigger.y + trigger.height + GAP }),
    minWidth: Math.min(minWidth, room.width - 2 * EDGE),
    maxWidth: Math.min(maxWidth, room.width - EDGE - margin),
    maxHeight: Math.max(0, Math.min(TALLEST, opensUp ? above : below)),
    transformOrigin: `${opensUp ? 'bottom' : 'top'} ${isRight ? 'right' : 'left'}`,
  };
}
