/** The one clock, so that tests can hold time still. */
export const clock = {
  now: () => Date.now(),
  iso: () => new Date(clock.now()).toISOString(),
  /** so far is it ahead of the server's, as far as that is known; negative for a slow one */
  ahead: 0,
  /** the server's time: what several devices keep to goes by it */
  shared: () => clock.now() - clock.ahead,
};

/** How long to wait before the next try: twice as long after each failure, up to the longest. */
export const growingPause = (failures: number, first: number, longest: number) => Math.min(first * 2 ** failures, longest);

/** Idle time where the platform tells it, else at once. */
export const whenIdle: (run: () => void) => void = globalThis.requestIdleCallback ?? ((run) => run());

export const wait = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));

/** Fails when the work takes longer, which goes on unheard. */
export function withinTime<Result>(work: Promise<Result>, ms: number, complaint: string): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const tooLate = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(new Error(complaint)), ms);
  });
  return Promise.race([work, tooLate]).finally(() => clearTimeout(timer));
}

/** Calls off what hasn't been heard of for so long. */
export function untilSilence(ms: number) {
  const abort = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const callOff = () => abort.abort();
  const hear = () => {
    clearTimeout(timer);
    timer = setTimeout(callOff, ms);
  };
  hear();
  return { signal: abort.signal, hear, callOff, end: () => clearTimeout(timer) };
}

/**
 * Ends the current task in the middle of long work, so that taps and frames get their turn. A timer would do that too, but browsers hold
 * up those of hidden pages.
 */
export const nextTask = () =>
  new Promise<void>((done) => {
    if (typeof MessageChannel === 'undefined') return void setTimeout(done, 0);
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      done();
    };
    port2.postMessage(null);
  });
