import { type RefObject, useEffect } from 'react';
import type { View } from 'react-native';
import { isKept } from './focus-scope.web';

const SIDEWAYS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };
const UPRIGHT: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 };

const ROWS = '[role=button], [role=tab]';

/** From left to right and down, whatever order a list holds them in that uses its rows again. */
const inOrder = (buttons: Iterable<HTMLElement>) =>
  [...buttons]
    .map((button) => ({ button, box: button.getBoundingClientRect() }))
    .sort((a, b) => a.box.top - b.box.top || a.box.left - b.box.left)
    .map(({ button }) => button);

/** The one that stands nearest in the next row above or below. */
function across(buttons: HTMLElement[], from: HTMLElement, way: number) {
  const { top, left, height } = from.getBoundingClientRect();
  return buttons
    .map((button) => ({ button, box: button.getBoundingClientRect() }))
    .filter(({ box }) => (box.top - top) * way > height / 2)
    .sort((a, b) => (a.box.top - b.box.top) * way || Math.abs(a.box.left - left) - Math.abs(b.box.left - left))[0]?.button;
}

/** In a group of buttons the arrow keys go from one to the next, so that the Tab key needs only one stop there. */
export function useGroupKeys(group: RefObject<View | null>, isList = false) {
  useEffect(() => {
    const box = group.current as unknown as HTMLElement | null;
    if (!box) return;
    const move = (event: KeyboardEvent) => {
      // In a list the keys to the left and right belong to the row.
      const sideways = isList ? undefined : SIDEWAYS[event.key];
      const upright = UPRIGHT[event.key];
      if (!(sideways || upright) || event.altKey || event.metaKey) return;
      const buttons = inOrder(box.querySelectorAll<HTMLElement>(ROWS));
      const from = event.target as HTMLElement;
      const at = buttons.indexOf(from);
      if (at < 0) return;
      const next = sideways ? buttons[at + sideways] : across(buttons, from, upright ?? 0);
      if (!next) return;
      event.preventDefault();
      next.focus();
    };
    box.addEventListener('keydown', move);
    return () => box.removeEventListener('keydown', move);
  }, [group, isList]);
}

/**
 * A long list is one stop of the Tab key: it comes in at the row that was left last, or that is open, and leads out from any of them.
 * Up and down lead from row to row.
 */
export function useListKeys(list: RefObject<View | null>) {
  useGroupKeys(list, true);
  useEffect(() => {
    const box = list.current as unknown as HTMLElement | null;
    if (!box) return;
    let last: HTMLElement | undefined;
    let isTab = false;
    const rows = () => [...box.querySelectorAll<HTMLElement>(ROWS)];
    const pressed = (event: KeyboardEvent) => {
      isTab = event.key === 'Tab';
      setTimeout(() => {
        isTab = false;
      });
      if (!isTab || !box.contains(document.activeElement) || isKept()) return;
      // Taken out of the Tab order for a moment, so that the browser's next stop lies outside the list.
      const passed = rows().filter((row) => row !== document.activeElement && row.tabIndex >= 0);
      for (const row of passed) row.tabIndex = -1;
      setTimeout(() => {
        for (const row of passed) row.tabIndex = 0;
      });
    };
    const entered = ({ target, relatedTarget }: FocusEvent) => {
      const isFromOutside = !box.contains(relatedTarget as Node | null);
      const all = isTab && isFromOutside ? rows() : [];
      const stop =
        all.find((row) => row === last) ?? all.find((row) => row.matches('[aria-current]')) ?? (all.length ? inOrder(all)[0] : undefined);
      last = stop ?? (target as HTMLElement);
      if (stop && stop !== target) stop.focus();
    };
    window.addEventListener('keydown', pressed, true);
    box.addEventListener('focusin', entered);
    return () => {
      window.removeEventListener('keydown', pressed, true);
      box.removeEventListener('focusin', entered);
    };
  }, [list]);
}

/** Where one of a group is chosen, that is the stop: let the focus choose, or Tab goes back to the former one. */
export const tabStop = (isStop: boolean): 0 | -1 | undefined => (isStop ? 0 : -1);
