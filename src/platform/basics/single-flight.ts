/** Gives a function that never runs twice at once: while a run is under way, every caller gets that run's result. */
export function singleFlight<Args extends unknown[], Result>(run: (...args: Args) => Promise<Result>) {
  let pending: Promise<Result> | undefined;
  return (...args: Args): Promise<Result> => {
    pending ??= run(...args).finally(() => {
      pending = undefined;
    });
    return pending;
  };
}
