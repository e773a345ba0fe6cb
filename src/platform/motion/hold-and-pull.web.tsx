import { createContext, type KeyboardEvent, type PointerEvent, useContext, useRef, useState } from 'react';
import { type GestureResponderEvent, StyleSheet, View, type ViewProps } from 'react-native';
import { Touchable } from '../screen/touchable';
import { impactLight } from '../system/haptics';
import {
  type Box,
  GIVE_WAY_MS,
  HOLD_MS,
  type HoldAndPullProps,
  type Opening,
  PRESSED_SCALE,
  PULL,
  PULL_HEIGHT,
  PULL_STARTS,
  STILL,
} from './hold-and-pull.types';

export type { Box, Opening } from './hold-and-pull.types';

const sheet = document.createElement('style');
sheet.textContent = `[data-opener] { opacity: 0; transition: opacity 0.12s; }
  [data-held]:has(:focus-visible) [data-opener] { opacity: 1; }
  @media (hover: hover) { [data-held]:is(:hover, :focus-within) [data-opener] { opacity: 1; } }
  @media (hover: none) { [data-opener] { pointer-events: none; } }`;
document.head.append(sheet);

const boxOf = (element: Element): Box => {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
};

/**
 * The finger that has opened something is still down. Where it is lifted, the browser would click what lies there by now, or the control
 * next to it.
 */
function ignoreRelease(touched: EventTarget) {
  touched.addEventListener('touchend', (event) => event.preventDefault(), { once: true, passive: false });
}

const isMenuKey = ({ key, shiftKey }: KeyboardEvent) => key === 'ContextMenu' || (key === 'F10' && shiftKey);

/**
 * A box that opens when it is held, and answers when it is pulled to the right. There are many of them on a screen: until one is
 * touched it costs nothing but the listeners, and then it is moved past React.
 */
export function HoldAndPull({ onOpen, opener, onPull, mark, style, children }: HoldAndPullProps) {
  const frame = useRef<View>(null);
  const behind = useRef<View>(null);
  const [isPulled, setPulled] = useState(false);

  const open = (element: HTMLElement, pointer?: Opening['pointer']) => {
    // Whatever closes gives the focus back to where it was.
    element.querySelector<HTMLElement>('[role=article]')?.focus({ preventScroll: true });
    onOpen?.({ box: boxOf(element), pointer });
  };

  const touch = (down: PointerEvent) => {
    if (down.pointerType === 'mouse' || !down.isPrimary) return;
    // The innermost box has the finger.
    down.stopPropagation();
    const element = frame.current as unknown as HTMLElement;
    const moved = element.lastElementChild as HTMLElement;
    const { pointerId, clientX, clientY } = down;
    let phase: 'pressed' | 'pulled' | 'over' = 'pressed';
    let isFar = false;

    const place = (transform: string, transition: string) => Object.assign(moved.style, { transform, transition });
    const timers = onOpen
      ? [
          setTimeout(() => place(`scale(${PRESSED_SCALE})`, 'transform 150ms ease-out'), GIVE_WAY_MS),
          setTimeout(() => {
            end();
            place('', '');
            ignoreRelease(down.target);
            impactLight();
            open(element);
          }, HOLD_MS),
        ]
      : [];
    const settle = () => {
      for (const timer of timers) clearTimeout(timer);
    };

    const move = (event: globalThis.PointerEvent) => {
      if (event.pointerId !== pointerId) return;
      const [x, y] = [event.clientX - clientX, event.clientY - clientY];
      if (phase === 'pressed' && Math.hypot(x, y) > STILL) {
        settle();
        place('', 'transform 150ms');
      }
      if (phase === 'pressed' && Math.abs(y) > PULL_HEIGHT) return end();
      if (phase === 'pressed' && x > PULL_STARTS && onPull) {
        phase = 'pulled';
        setPulled(true);
      }
      if (phase !== 'pulled') return;
      const offset = Math.max(0, x);
      place(`translateX(${offset}px)`, '');
      const part = Math.min(1, offset / PULL);
      const shown = (behind.current as unknown as HTMLElement | null)?.style;
      if (shown) Object.assign(shown, { opacity: `${part}`, transform: `translateX(${(part - 1) * PULL}px)` });
      if (offset < PULL || isFar) return;
      isFar = true;
      impactLight();
    };
    const release = (event: globalThis.PointerEvent) => {
      if (event.pointerId !== pointerId) return;
      const isAnswered = phase === 'pulled' && isFar && event.type === 'pointerup' && Math.abs(event.clientY - clientY) < PULL_HEIGHT;
      end();
      if (isAnswered) onPull?.();
    };
    const end = () => {
      settle();
      if (phase === 'pulled') setPulled(false);
      phase = 'over';
      place('', 'transform 200ms ease-out');
      for (const [name, listener] of listeners) window.removeEventListener(name, listener, true);
    };
    const listeners = [
      ['pointermove', move],
      ['pointerup', release],
      ['pointercancel', release],
    ] as const;
    for (const [name, listener] of listeners) window.addEventListener(name, listener, true);
  };

  const press = ({ currentTarget }: GestureResponderEvent) => {
    const { x, y, width, height } = boxOf(currentTarget as unknown as Element);
    open(frame.current as unknown as HTMLElement, { x: x + width / 2, y: y + height / 2 });
  };
  const handlers = {
    onPointerDown: touch,
    onContextMenu(event: PointerEvent<HTMLElement>) {
      if (!onOpen) return;
      event.preventDefault();
      event.stopPropagation();
      // A held finger has opened it already; the menu key names no place.
      if (event.nativeEvent.pointerType === 'touch') return;
      const pointer = event.button === 2 ? { x: event.clientX, y: event.clientY } : undefined;
      open(event.currentTarget, pointer);
    },
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      const isAsked = isMenuKey(event) || (event.key === 'Enter' && (event.target as Element).matches('[role=article]'));
      if (!onOpen || !isAsked) return;
      event.preventDefault();
      event.stopPropagation();
      open(event.currentTarget);
    },
  };
  return (
    <View
      ref={frame}
      {...(opener && { dataSet: { held: '' } })}
      {...((onOpen || onPull) && (handlers as unknown as ViewProps))}
      style={onPull ? styles.pulled : styles.held}
    >
      {isPulled && (
        <View ref={behind} style={[StyleSheet.absoluteFill, styles.mark]}>
          {mark}
        </View>
      )}
      <View style={style}>
        <OpenerContext value={onOpen && opener ? { ...opener, press } : undefined}>{children}</OpenerContext>
      </View>
    </View>
  );
}

type Opener = NonNullable<HoldAndPullProps['opener']> & { press(event: GestureResponderEvent): void };
const OpenerContext = createContext<Opener | undefined>(undefined);

/** The button stands beside the element that it is put into, which has to be within the box: a feed may hold nothing but its articles. */
export function OpenerPlace({ side }: { side: 'left' | 'right' }) {
  const opener = useContext(OpenerContext);
  if (!opener) return null;
  return (
    <View {...({ dataSet: { opener: '' } } as object)} style={[styles.opener, side === 'left' ? { right: '100%' } : { left: '100%' }]}>
      <Touchable aria-label={opener.name} tabIndex={-1} onPress={opener.press} style={styles.sign}>
        {opener.sign}
      </Touchable>
    </View>
  );
}

// A held finger would begin to select words; a mouse may.
const isFinger = globalThis.matchMedia?.('(pointer: coarse)').matches;

const held = (isFinger ? { userSelect: 'none', WebkitTouchCallout: 'none' } : {}) as object;

const styles = StyleSheet.create({
  held,
  // Up and down the finger scrolls the list, and two of them enlarge the page.
  pulled: { ...held, touchAction: 'pan-y pinch-zoom' } as object,
  opener: { position: 'absolute', top: 0, bottom: 0, marginHorizontal: 6, justifyContent: 'center' },
  sign: { width: 28, height: 28, borderRadius: 14, alignItems: 'center', justifyContent: 'center' },
  mark: { opacity: 0, alignItems: 'flex-start', justifyContent: 'center' },
});
