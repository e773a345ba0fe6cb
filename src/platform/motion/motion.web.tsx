import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { type StyleProp, View, type ViewProps, type ViewStyle } from 'react-native';
import { type Curve, Easing, type Frame, type Play, type SpringSettings, spring, timing } from './motion-curves';

export { Easing };

type Told = (isFinished: boolean) => void;
type Style = Record<string, unknown>;

/** A way to go: from where a value is, at the speed it has. `rest` is where it ends for who wants nothing to move. */
class Way {
  constructor(
    readonly play: (from: number, speed: number, before?: Play) => Play,
    readonly rest: (from: number) => number,
    readonly told?: Told,
    readonly to?: number,
  ) {}
}

const isStill = () => matchMedia('(prefers-reduced-motion: reduce)').matches;
export const useReducedMotion = isStill;

type TimingSettings = { duration?: number; easing?: Curve };

export const withTiming = (to: number, settings?: TimingSettings, told?: Told) =>
  new Way(
    (from) => timing(from, to, settings),
    () => to,
    told,
    to,
  );

export const withSpring = (to: number, settings?: SpringSettings, told?: Told) =>
  new Way(
    (from, speed) => spring(from, to, speed, settings),
    () => to,
    told,
    to,
  );

/** Whatever moves the value already does so until then. */
export const withDelay = (wait: number, way: Way) =>
  new Way(
    (from, speed, before) => {
      let last: Frame = { at: from, speed };
      let play: Play | undefined;
      return (ms) => {
        if (ms >= wait) {
          play ??= way.play(last.at, last.speed ?? 0);
          return play(ms - wait);
        }
        if (before && !last.isOver) last = before(ms);
        return { ...last, isOver: false };
      };
    },
    way.rest,
    way.told,
  );

/** Each time from the start again, or there and back. Without end when `times` isn't above 0. */
export const withRepeat = (way: Way, times = 2, isBackToo = false) =>
  new Way(
    (from, speed) => {
      let [round, since, play] = [0, 0, way.play(from, speed)];
      return (ms) => {
        const { at, isOver } = play(ms - since);
        const frame = { at: isBackToo && round % 2 ? from + way.rest(from) - at : at };
        if (!isOver) return frame;
        [round, since, play] = [round + 1, ms, way.play(from, 0)];
        return { ...frame, isOver: round === times };
      };
    },
    (from) => (isBackToo && (times < 1 || times % 2 === 0) ? from : way.rest(from)),
    way.told,
  );

/** The style that is being worked out, which will follow every value it reads. */
let reader: Look | undefined;

class Value<Kind> {
  readonly readers = new Set<Look>();
  private going: { way: Way; play: Play; since: number; speed: number } | undefined;
  constructor(private now: Kind) {}

  get() {
    if (reader?.element) {
      this.readers.add(reader);
      reader.read.add(this as Value<unknown>);
    }
    return this.now;
  }

  set(next: Kind | Way) {
    const before = this.going;
    this.going = undefined;
    before?.way.told?.(false);
    if (!(next instanceof Way)) return this.place(next);
    const from = this.now as number;
    if (next.to === from || isStill()) {
      this.place(next.rest(from) as Kind);
      next.told?.(true);
      return;
    }
    const since = performance.now();
    const earlier: Play | undefined = before && ((ms) => before.play(ms + since - before.since));
    const going = { way: next, play: next.play(from, before?.speed ?? 0, earlier), since, speed: 0 };
    this.going = going;
    const step = (time: number) => {
      if (this.going !== going) return;
      const { at, speed = 0, isOver } = going.play(Math.max(0, time - since));
      going.speed = speed;
      if (isOver) this.going = undefined;
      else requestAnimationFrame(step);
      this.place(at as Kind);
      if (isOver) next.told?.(true);
    };
    requestAnimationFrame(step);
  }

  private place(next: Kind) {
    if (next === this.now) return;
    this.now = next;
    for (const look of this.readers) look.draw();
  }
}

export function useSharedValue<Kind>(first: Kind) {
  const [value] = useState(() => new Value(first));
  // What moves without end would go on for as long as the page is open.
  useEffect(() => () => value.set(value.get()), [value]);
  return value;
}
export const cancelAnimation = (value: Value<number>) => value.set(value.get());

/** What a style makes of the values that it reads, drawn past React whenever one of them changes. */
class Look {
  readonly read = new Set<Value<unknown>>();
  element: HTMLElement | null = null;
  constructor(public make: () => Style) {}

  style() {
    const outer = reader;
    reader = this;
    try {
      return this.make();
    } finally {
      reader = outer;
    }
  }

  draw() {
    const style = this.element?.style as unknown as Style | undefined;
    if (style) for (const [name, value] of Object.entries(this.style())) style[name] = css(name, value);
  }

  follow(element: HTMLElement) {
    this.element = element;
    this.draw();
  }

  leave() {
    this.element = null;
    for (const value of this.read) value.readers.delete(this);
    this.read.clear();
  }
}

export function useAnimatedStyle(make: () => Style) {
  const [look] = useState(() => new Look(make));
  look.make = make;
  return look as unknown as ViewStyle;
}

const unit = (name: string, value: unknown) => (typeof value === 'number' && !/opacity|scale/.test(name) ? `${value}px` : `${value}`);

function css(name: string, value: unknown) {
  if (!Array.isArray(value)) return unit(name, value);
  const steps = (value as Style[]).flatMap((step) => Object.entries(step));
  // What has arrived is a part of the page again, not a layer above it.
  if (steps.every(([kind, size]) => size === (kind === 'scale' ? 1 : 0))) return 'none';
  return steps.map(([kind, size]) => `${kind}(${unit(kind, size)})`).join(' ');
}

/** How a view comes into sight. */
class Entry {
  constructor(
    readonly ms = 300,
    readonly wait = 0,
  ) {}
  duration = (ms: number) => new Entry(ms, this.wait);
  delay = (wait: number) => new Entry(this.ms, wait);
}
export const FadeIn = new Entry();

type Keyframes = Record<string, Style>;
type Animation = {
  animationName: Keyframes;
  animationDuration: number;
  animationDelay?: number;
  animationDirection?: PlaybackDirection;
  animationIterationCount?: number | 'infinite';
  animationTimingFunction?: string;
};

const places: Record<string, number> = { from: 0, to: 1 };

/** Where the keyframes don't say how it begins or ends, it does so as it stands there. */
function play(element: HTMLElement, { animationName: keyframes, animationTimingFunction: easing = 'ease', ...rest }: Animation) {
  const names = new Set(Object.values(keyframes).flatMap(Object.keys));
  const standing = getComputedStyle(element) as unknown as Style;
  const still = Object.fromEntries([...names].map((name) => [name, standing[name]]));
  const frames = Object.entries({ ...(!keyframes.from && { from: still }), ...keyframes, ...(!keyframes.to && { to: still }) });
  element.animate(
    frames.map(([place, style]) => ({
      ...Object.fromEntries(Object.entries(style).map(([name, value]) => [name, css(name, value)])),
      offset: places[place] ?? Number.parseFloat(place) / 100,
      easing,
    })),
    {
      duration: rest.animationDuration,
      delay: rest.animationDelay,
      direction: rest.animationDirection,
      iterations: rest.animationIterationCount === 'infinite' ? Number.POSITIVE_INFINITY : rest.animationIterationCount,
    },
  );
}

type Found = { looks: Look[]; animation?: Animation };

/** The style in a browser's terms, as it is now, and what moves in it. */
function drawn(style: unknown, found: Found): unknown {
  if (Array.isArray(style)) return style.map((one) => drawn(one, found));
  if (style instanceof Look) {
    found.looks.push(style);
    return style.style();
  }
  const { animationName, transitionProperty, transitionDuration } = (style || {}) as Style;
  if (animationName) {
    found.animation = style as Animation;
    return Object.fromEntries(Object.entries(style as Style).filter(([name]) => !name.startsWith('animation')));
  }
  if (!transitionProperty) return style;
  return { ...(style as Style), transitionProperty: `${transitionProperty}`, transitionDuration: `${transitionDuration}ms` };
}

type Props = ViewProps & { ref?: Ref<View>; entering?: Entry };

function MovingView({ ref, style, entering, ...props }: Props) {
  const box = useRef<View>(null);
  useImperativeHandle(ref, () => box.current as View);
  const found: Found = { looks: [] };
  const shown = drawn(style, found) as StyleProp<ViewStyle>;
  const { looks, animation } = found;
  useLayoutEffect(() => {
    for (const look of looks) look.follow(box.current as unknown as HTMLElement);
    return () => {
      for (const look of looks) look.leave();
    };
  });
  const arrival = useRef({ animation, entering });
  useLayoutEffect(() => {
    const element = box.current as unknown as HTMLElement;
    const { animation, entering } = arrival.current;
    if (animation) play(element, animation);
    if (entering && !isStill()) element.animate({ opacity: [0, 1] }, { duration: entering.ms, delay: entering.wait, fill: 'backwards' });
  }, []);
  return <View ref={box} {...props} style={shown} />;
}

export default { View: MovingView };

export const Extrapolation = { CLAMP: 'clamp' };

/** Where a value lies between its marks, in terms of other marks. It doesn't leave them. */
export function interpolate(value: number, marks: number[], others: number[], _clamped?: unknown) {
  const at = marks.findIndex((mark) => value <= mark);
  if (at <= 0) return others.at(at) as number;
  const [low, high, from, to] = [marks[at - 1], marks[at], others[at - 1], others[at]] as [number, number, number, number];
  return from + ((value - low) / (high - low)) * (to - from);
}

/** There is but one thread: what a phone would hand over happens right after. */
export const scheduleOnRN = <Given extends unknown[]>(task: (...given: Given) => unknown, ...given: Given) =>
  queueMicrotask(() => void task(...given));
