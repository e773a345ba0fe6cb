/** Gives a function that runs the given one at its first call, and answers the same every time. */
export function once<Result>(run: () => Result): () => Result {
  let done: { result: Result } | undefined;
  return () => {
    done ??= { result: run() };
    return done.result;
  };
}
