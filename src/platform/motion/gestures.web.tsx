import { cloneElement, type ReactElement, type Ref, useEffect, useImperativeHandle, useRef } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { type DragPoint, speedOf } from './drag-speed';

export const GestureHandlerRootView = View;
export const PointerType = { TOUCH: 0, STYLUS: 1, MOUSE: 2 };
const pointerTypes: Record<string, number> = { touch: PointerType.TOUCH, pen: PointerType.STYLUS, mouse: PointerType.MOUSE };

/** How far a finger may stray and still mean a press. */
const STILL = 15;
const TAP_MS = 500;

type Drag = { translationX: number; translationY: number; velocityX: number; velocityY: number; pointerType: number };
type Told = (drag: Drag, isDone: boolean) => void;
type Reach = [number, number];

/** A single number limits its own side only; the other has no limit. */
const reachOf = (offset: number | Reach): Reach => {
  if (typeof offset !== 'number') return offset;
  return offset < 0 ? [offset, Number.POSITIVE_INFINITY] : [Number.NEGATIVE_INFINITY, offset];
};
const isBeyond = (way: number, [low, high]: Reach = [Number.NEGATIVE_INFINITY, Number.POSITIVE_INFINITY]) => way < low || way > high;

/** What is looked for in the way of a pointer, and who is told of it. */
class Recogniser {
  isEnabled = true;
  sharesScroll = false;
  begins?: { x?: Reach; y?: Reach };
  fails?: Reach;
  told: { begin?: Told; start?: Told; update?: Told; end?: Told; finalize?: Told } = {};
  constructor(readonly isTap = false) {}

  enabled(isEnabled: boolean) {
    this.isEnabled = isEnabled;
    return this;
  }
  /** There is but one thread. */
  runOnJS(_isWanted: boolean) {
    return this;
  }
  /** Of what scrolls under it, it takes the finger only where that has come to its top. */
  simultaneousWithExternalGesture(_scroll: Recogniser) {
    this.sharesScroll = true;
    return this;
  }
  activeOffsetX(offset: number | Reach) {
    this.begins = { x: reachOf(offset) };
    return this;
  }
  activeOffsetY(offset: number | Reach) {
    this.begins = { y: reachOf(offset) };
    return this;
  }
  failOffsetY(offset: number | Reach) {
    this.fails = reachOf(offset);
    return this;
  }
  private tell = (when: keyof Recogniser['told']) => (told: Told) => {
    this.told[when] = told;
    return this;
  };
  onBegin = this.tell('begin');
  onStart = this.tell('start');
  onUpdate = this.tell('update');
  onEnd = this.tell('end');
  onFinalize = this.tell('finalize');

  /** Whether so much of a way makes it a drag (true), can't become one any more (false), or tells nothing yet. */
  judge(x: number, y: number) {
    if (this.isTap) return Math.hypot(x, y) > STILL ? false : undefined;
    if (isBeyond(y, this.fails)) return false;
    const { begins } = this;
    return (begins ? isBeyond(x, begins.x) || isBeyond(y, begins.y) : Math.hypot(x, y) >= STILL) || undefined;
  }
}

export const Gesture = {
  Pan: () => new Recogniser(),
  Tap: () => new Recogniser(true),
  /** the browser's own scrolling */
  Native: () => new Recogniser().enabled(false),
  Simultaneous: (...gestures: Recogniser[]) => gestures,
};

/** Follows one pointer until it is lifted. `latest` gives the recogniser of what is on the screen by then. */
function follow(latest: () => Recogniser | undefined, down: PointerEvent) {
  const places: DragPoint[] = [];
  let origin = { x: down.clientX, y: down.clientY };
  let phase: 'began' | 'active' | 'over' = 'began';
  let drag: Drag = { translationX: 0, translationY: 0, velocityX: 0, velocityY: 0, pointerType: pointerTypes[down.pointerType] ?? 0 };
  const tell = (when: keyof Recogniser['told'], isDone = false) => latest()?.told[when]?.(drag, isDone);

  const see = ({ clientX: x, clientY: y, timeStamp: time }: PointerEvent) => {
    places.push({ x, y, time });
    drag = { ...drag, translationX: x - origin.x, translationY: y - origin.y, ...speedOf(places) };
  };
  const finish = (isDone: boolean) => {
    if (phase === 'over') return;
    const wasActive = phase === 'active';
    phase = 'over';
    if (wasActive) tell('end', isDone);
    tell('finalize', wasActive && isDone);
  };
  see(down);
  tell('begin');
  return {
    move(event: PointerEvent) {
      if (phase === 'over') return;
      see(event);
      if (phase === 'began') {
        const isDrag = latest()?.judge(drag.translationX, drag.translationY);
        if (isDrag === false) return finish(false);
        if (!isDrag) return;
        // The movement starts from here, without the distance that told it from a press: else the view would jump.
        origin = { x: event.clientX, y: event.clientY };
        drag = { ...drag, translationX: 0, translationY: 0 };
        phase = 'active';
        tell('start');
      }
      tell('update');
    },
    end(event: PointerEvent) {
      const isLifted = event.type === 'pointerup';
      if (phase === 'began' && latest()?.isTap && isLifted && event.timeStamp - down.timeStamp < TAP_MS) phase = 'active';
      finish(isLifted);
    },
  };
}

/**
 * A browser takes every way of a finger for scrolling that might be one, also where nothing scrolls, unless its first step is refused.
 * That has to be said before the finger comes.
 */
function keepFromScrolling(box: HTMLElement) {
  let start = 0;
  let isOurs: boolean | undefined;
  const touched = ({ touches, target }: TouchEvent) => {
    start = touches[0]?.clientY ?? 0;
    isOurs = undefined;
    for (let inner = target as HTMLElement | null; inner && inner !== box; inner = inner.parentElement)
      if (inner.scrollTop > 0) isOurs = false;
  };
  const moved = (event: TouchEvent) => {
    isOurs ??= event.touches.length === 1 && (event.touches[0]?.clientY ?? 0) > start;
    if (isOurs && event.cancelable) event.preventDefault();
  };
  box.addEventListener('touchstart', touched, { passive: true });
  box.addEventListener('touchmove', moved, { passive: false });
  return () => {
    box.removeEventListener('touchstart', touched);
    box.removeEventListener('touchmove', moved);
  };
}

type Props = {
  gesture: Recogniser | Recogniser[];
  /** what is left to the browser */
  touchAction?: string;
  userSelect?: string;
  children: ReactElement<{ ref?: Ref<unknown>; style?: StyleProp<ViewStyle> }>;
};

export function GestureDetector({ gesture, touchAction = 'none', userSelect = 'none', children }: Props) {
  const box = useRef<HTMLElement>(null);
  const recognisers = [gesture].flat();
  const latest = useRef(recognisers);
  latest.current = recognisers;
  const { ref, style } = children.props;
  useImperativeHandle(ref, () => box.current);

  useEffect(() => {
    const element = box.current;
    if (!element) return;
    let stop: (() => void) | undefined;
    const touched = (down: PointerEvent) => {
      if (down.button !== 0 || stop) return;
      const followed = latest.current.flatMap(({ isEnabled }, at) => (isEnabled ? [follow(() => latest.current[at], down)] : []));
      const move = (event: PointerEvent) => {
        if (event.pointerId === down.pointerId) for (const one of followed) one.move(event);
      };
      const end = (event: PointerEvent) => {
        if (event.pointerId !== down.pointerId) return;
        stop?.();
        for (const one of followed) one.end(event);
      };
      const listeners = { pointermove: move, pointerup: end, pointercancel: end };
      const names = Object.keys(listeners) as (keyof typeof listeners)[];
      for (const name of names) window.addEventListener(name, listeners[name], true);
      stop = () => {
        stop = undefined;
        for (const name of names) window.removeEventListener(name, listeners[name], true);
      };
    };
    element.addEventListener('pointerdown', touched);
    const release = latest.current.some(({ sharesScroll }) => sharesScroll) ? keepFromScrolling(element) : undefined;
    return () => {
      element.removeEventListener('pointerdown', touched);
      release?.();
      stop?.();
    };
  }, []);

  const isEnabled = recognisers.some((one) => one.isEnabled);
  const held = { touchAction, userSelect, WebkitTouchCallout: 'none' } as unknown as ViewStyle;
  return cloneElement(children, { ref: box, style: [style, isEnabled && held] });
}
