/**
 * What `make` lets the page listen for, it listens for until the signal. Some packages never stop by themselves, and keep all that they hold
 * for as long as the page is open.
 */
export function listeningUntil<Made>(signal: AbortSignal, make: () => Made): Made {
  const page = [globalThis, globalThis.document, globalThis.navigator?.mediaDevices].filter(
    (target) => typeof target?.addEventListener === 'function',
  ) as EventTarget[];
  for (const target of page)
    target.addEventListener = (type, listener, options) =>
      EventTarget.prototype.addEventListener.call(target, type, listener, {
        ...(typeof options === 'object' ? options : { capture: options }),
        signal,
      });
  try {
    return make();
  } finally {
    // Below lies the page's own.
    for (const target of page) Reflect.deleteProperty(target, 'addEventListener');
  }
}
