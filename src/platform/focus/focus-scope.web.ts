import { type RefObject, useLayoutEffect } from 'react';
import type { TextInput, View } from 'react-native';

const CONTROLS = 'a[href], button, input, textarea, [tabindex="0"]';
const open: HTMLElement[] = [];

let wasPointer = false;
let wasKey = false;
let wasFinger = false;
let pressedByKey: HTMLElement | undefined;
const remember = (pointer?: string) => {
  wasPointer = pointer !== undefined;
  wasKey = !wasPointer;
  wasFinger = pointer === 'touch';
};
globalThis.document?.addEventListener('pointerdown', ({ pointerType }) => remember(pointerType), true);
globalThis.document?.addEventListener(
  'keydown',
  ({ target }) => {
    remember();
    if (target !== document.body) pressedByKey = target as HTMLElement;
  },
  true,
);

/** Whether a box above the screen, or the buttons of an opened row, keep the keyboard. */
export const isKept = () => open.some((box) => box.contains(document.activeElement));

/** Whether the last thing done was done by mouse or finger. */
export const isByPointer = () => wasPointer;

/** A ring around the first control helps who uses the keyboard. To anybody else it would look like a choice. */
function enter(first: HTMLElement) {
  first.focus({ preventScroll: true });
  if (wasKey || first.matches('input, textarea')) return;
  const { style } = first;
  style.outline = 'none';
  const show = () => style.removeProperty('outline');
  first.addEventListener('blur', show, { once: true });
  first.addEventListener('keydown', show, { once: true });
}

const controlsOf = (box: HTMLElement) =>
  [...box.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    (one) => !one.matches(':disabled, [aria-disabled="true"], [data-unseen]') && one.getClientRects().length,
  );

const DIALOG = '[aria-modal=true]';
/** A dialog that its maker gave no name is called by its heading, and so is one around it. */
function giveName(box: HTMLElement) {
  const heading = box.querySelector('[role=heading], h1, h2, h3')?.textContent;
  for (let dialog = box.closest(DIALOG); dialog && heading; dialog = dialog.parentElement?.closest(DIALOG) ?? null)
    if (!dialog.getAttribute('aria-label')) dialog.setAttribute('aria-label', heading);
}

const NEAR = 8;

/** Finds a control again, or what stands in its place when it has gone: the next row, the next attachment. */
function placeOf(control: HTMLElement): () => HTMLElement | undefined {
  const around: { box: HTMLElement; at: number }[] = [];
  for (let box = control.parentElement; box && around.length < NEAR; box = box.parentElement)
    around.push({ box, at: controlsOf(box).indexOf(control) });
  return () => {
    if (control.isConnected) return control;
    for (const { box, at } of around) {
      const left = box.isConnected ? controlsOf(box) : [];
      if (left.length) return left[Math.min(Math.max(0, at), left.length - 1)];
    }
  };
}

const PAUSE_MS = 50;
/** so long whoever made something go may take to lead elsewhere */
const LEAD_MS = 300;
/** A screen that comes back takes a moment until it can have the focus, and so does a row until it goes. */
function focusSoon(find: () => HTMLElement | undefined, tries = 60) {
  const { activeElement: now } = document;
  if (now && now !== document.body) return;
  find()?.focus({ preventScroll: true });
  if (document.activeElement === document.body && tries) setTimeout(focusSoon, PAUSE_MS, find, tries - 1);
}

// What is pressed by key and goes by that leaves the focus to its neighbour.
globalThis.document?.addEventListener(
  'click',
  ({ detail, target }) => {
    const pressed = detail === 0 && (target as Element).closest<HTMLElement>(CONTROLS);
    // Boxes return the focus by themselves.
    if (!pressed || open.some((box) => box.contains(pressed))) return;
    const find = placeOf(pressed);
    const look = (tries: number) => {
      if (!pressed.isConnected) setTimeout(focusSoon, LEAD_MS, find);
      else if (tries && document.activeElement === pressed) setTimeout(look, PAUSE_MS, tries - 1);
    };
    setTimeout(look, 0, 20);
  },
  true,
);

/** Gives the keyboard back to where it was before a box had it. */
function leave(box: HTMLElement, before: () => HTMLElement | undefined) {
  const { activeElement: now } = document;
  // Whoever has gone elsewhere meanwhile, and writes there, stays.
  if (now && now !== document.body && !box.contains(now)) return;
  // A question that opened a sheet and leaves after it gives the keyboard to the sheet, not to what lies behind.
  const above = open.at(-1);
  // An answer may have led to another screen.
  const find = () => before() ?? fieldIn(document.body);
  const place = find();
  const next = above && place && !above.contains(place) ? (fieldIn(above) ?? controlsOf(above)[0]) : place;
  next?.focus({ preventScroll: true });
  focusSoon(find);
}

// Both of these act before anybody can see the box: who is quick types into what they see.

/** Where the keyboard was before a box that closes now. One that opens in its place gives it back there. */
let handedOn: (() => HTMLElement | undefined) | undefined;

/**
 * Brings the keyboard into a box above the screen, keeps it there (Tab goes round, in a menu the arrow keys too) and back to
 * where it was when the box closes. Of several open boxes the last has the keyboard.
 */
export function useFocusScope(ref: RefObject<View | null>, isOpen: boolean, keys?: 'menu') {
  useLayoutEffect(() => {
    const box = ref.current as unknown as HTMLElement | null;
    if (!isOpen || !box) return;
    const before = document.activeElement;
    // What was pressed may have lost the focus already, by being switched off until this is over.
    const from = before === document.body && !wasPointer ? pressedByKey : before;
    const place = from instanceof HTMLElement && from !== document.body ? placeOf(from) : handedOn;
    // A button that was pressed by mouse has no use for keys.
    const isPressed = wasPointer && !(before as Element | null)?.matches('input, textarea');
    const find = isPressed ? () => fieldIn(document.body) ?? place?.() : place;
    open.push(box);
    giveName(box);
    let loading: MutationObserver | undefined;
    if (!box.contains(before)) {
      const [first] = controlsOf(box);
      if (first) enter(first);
      else {
        (before as HTMLElement | null)?.blur();
        // Its content may still be loading: the focus goes there when it comes.
        loading = new MutationObserver(() => {
          const [late] = controlsOf(box);
          if (!late) return;
          loading?.disconnect();
          giveName(box);
          if (open.at(-1) === box && !box.contains(document.activeElement)) enter(late);
        });
        loading.observe(box, { childList: true, subtree: true });
      }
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
      loading?.disconnect();
      document.removeEventListener('keydown', move, true);
      open.splice(open.indexOf(box), 1);
      handedOn = find;
      // Once React has ended its work: it puts the focus back to where that found it.
      queueMicrotask(() => {
        handedOn = undefined;
        if (find) leave(box, find);
      });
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
