const handlers: (() => boolean)[] = [];

globalThis.window?.addEventListener('keydown', (event) => {
  if (event.key !== 'Escape' || event.defaultPrevented) return;
  for (const handler of [...handlers].reverse()) {
    if (!handler()) continue;
    event.preventDefault();
    return;
  }
});

/** The Escape key. The handler that came last is asked first; true ends the question. Gives back the function that ends it. */
export function onBack(handler: () => boolean): () => void {
  handlers.push(handler);
  return () => {
    const at = handlers.indexOf(handler);
    if (at >= 0) handlers.splice(at, 1);
  };
}
