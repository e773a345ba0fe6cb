import { type RefObject, useLayoutEffect } from 'react';
import type { TextInput, View } from 'react-native';

const CONTROLS = 'a[href], button, input, textarea, [tabindex="0"]';
const open: HTMLElement[] = [];

let wasPointer = false;
let wasFinger = false;
const remember = (pointer?: string) => {
  wasPointer = pointer !== undefined;
  wasFinger = pointer === 'touch';
};
globalThis.document?.addEventListener('pointerdown', ({ pointerType }) => remember(pointerType), true);
globalThis.document?.addEventListener('keydown', () => remember(), true);

/** Whether the last thing done was done by mouse or finger. */
export const isByPointer = () => wasPointer;

/** A ring around the first control helps who uses the keyboard. After a press of the mouse it would look like a choice. */
function enter(first: HTMLElement) {
  first.focus({ preventScroll: true });
  if (!wasPointer || first.matches('input, textarea')) return;
  const { style } = first;
  style.outline = 'none';
  const show = () => style.removeProperty('outline');
  first.addEventListener('blur', show, { once: true });
  first.addEventListener('keydown', show, { once: true });
}

const controlsOf = (box: HTMLElement) =>
  [...box.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    (one) => !one.matches(':disabled, [aria-disabled="true"]') && one.checkVisibility(),
  );

/** Gives the keyboard back to where it was before a box had it. */
function leave(box: HTMLElement, before: Element | null) {
  // Whoever has gone elsewhere meanwhile, and writes there, stays.
  const { activeElement: now } = document;
  const isMoved = now && now !== document.body && !box.contains(now);
  if (isMoved || !(before instanceof HTMLElement)) return;
  // A question that opened a sheet and leaves after it gives the keyboard to the sheet, not to what lies behind.
  const above = open.at(-1);
  const next = above && !above.contains(before) ? (fieldIn(above) ?? controlsOf(above)[0]) : before;
  if (next?.isConnected) next.focus({ preventScroll: true });
}

// Both of these act before anybody can see the box: who is quick types into what they see.

/**
 * Brings the keyboard into a box above the screen, keeps it there (Tab goes round, in a menu the arrow keys too) and back to
 * where it was when the box closes. Of several open boxes the last has the keyboard.
 */
export function useFocusScope(ref: RefObject<View | null>, isOpen: boolean, keys?: 'menu') {
  useLayoutEffect(() => {
    const box = ref.current as unknown as HTMLElement | null;
    if (!isOpen || !box) return;
    const before = document.activeElement;
    open.push(box);
    if (!box.contains(before)) {
      const first = controlsOf(box)[0];
      if (first) enter(first);
      else (before as HTMLElement | null)?.blur();
    }

    const steps: Record<string, 'next' | 'previous' | 'first' | 'last'> =
      keys === 'menu' ? { ArrowDown: 'next', ArrowUp: 'previous', Home: 'first', End: 'last' } : {};
    const move = (event: KeyboardEvent) => {
      const step = event.key === 'Tab' ? (event.shiftKey ? 'previous' : 'next') : steps[event.key];
      if (!step || open.at(-1) !== box) return;
      const controls = controlsOf(box);
      const at = controls.indexOf(document.activeElement as HTMLElement);
      const to = { next: at + 1, previous: at < 0 ? -1 : at - 1, first: 0, last: -1 }[step];
      // Inside the box the browser's own Tab is right; only its ends are tied together.
      if (event.key === 'Tab' && at >= 0 && controls[to]) return;
      event.preventDefault();
      controls.at(to % controls.length)?.focus();
    };
    document.addEventListener('keydown', move, true);
    return () => {
      document.removeEventListener('keydown', move, true);
      open.splice(open.indexOf(box), 1);
      // Once React has ended its work: it puts the focus back to where that found it.
      queueMicrotask(() => leave(box, before));
    };
  }, [ref, isOpen, keys]);
}

/** The field that was last to be typed in, for as long as it is there. */
let entry: HTMLElement | null = null;
const fieldIn = (box: HTMLElement) => (entry && !wasFinger && box.contains(entry) ? entry : undefined);

export function useEntry(field: RefObject<TextInput | null>, isFirst: boolean) {
  useLayoutEffect(() => {
    if (!isFirst) return;
    entry = field.current as unknown as HTMLElement | null;
    // After the box around it has noted where the keyboard was.
    if (!wasFinger) queueMicrotask(() => field.current?.focus());
    return () => {
      entry = null;
    };
  }, [field, isFirst]);
}
