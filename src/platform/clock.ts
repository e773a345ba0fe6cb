/** The one clock, so that tests can hold time still. */
export const clock = {
  now: () => Date.now(),
  iso: () => new Date(clock.now()).toISOString(),
};

export const wait = (ms: number) => new Promise<void>((done) => setTimeout(done, ms));
