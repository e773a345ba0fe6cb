import type { Keyboard } from './keyboard.types';

const shown = new Set<(height: number) => void>();
const hidden = new Set<() => void>();
const view = globalThis.window?.visualViewport;
let isOpen = false;

// A phone's browser has no event for its keyboard, but the keyboard covers part of the page. The address bar covers less than this.
const LEAST_HEIGHT = 120;

view?.addEventListener('resize', () => {
  const height = Math.round(window.innerHeight - view.height * view.scale);
  const wasOpen = isOpen;
  isOpen = height >= LEAST_HEIGHT;
  if (isOpen && !wasOpen) for (const listener of [...shown]) listener(height);
  if (!isOpen && wasOpen) for (const listener of [...hidden]) listener();
});

function listen<Listener>(to: Set<Listener>, listener: Listener) {
  to.add(listener);
  return () => void to.delete(listener);
}

export const keyboard: Keyboard = {
  isOnScreen: globalThis.matchMedia?.('(pointer: coarse)').matches ?? false,
  onShow: (listener) => listen(shown, listener),
  onHide: (listener) => listen(hidden, listener),
  // Only a field has one. A button keeps its place for those who go on by key.
  dismiss: () => document.querySelector<HTMLElement>('input:focus, textarea:focus')?.blur(),
};
