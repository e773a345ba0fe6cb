const handlers: (() => boolean)[] = [];
let isAnswered = false;

// Before anyone else: a text field lets no key press out, and the browser's modal listens to the release.
globalThis.window?.addEventListener(
  'keydown',
  (event) => {
    if (event.key !== 'Escape' || event.isComposing) return;
    // Holding the key closes one thing, not everything.
    if (!event.repeat) isAnswered = [...handlers].reverse().some((handler) => handler());
    if (!isAnswered) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  },
  true,
);
globalThis.window?.addEventListener(
  'keyup',
  (event) => {
    if (event.key !== 'Escape' || !isAnswered) return;
    isAnswered = false;
    event.stopImmediatePropagation();
  },
  true,
);

/** The Escape key. The handler that came last is asked first; true ends the question. Gives back the function that ends it. */
export function onBack(handler: () => boolean): () => void {
  handlers.push(handler);
  return () => {
    const at = handlers.lastIndexOf(handler);
    if (at >= 0) handlers.splice(at, 1);
  };
}
