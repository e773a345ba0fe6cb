import type { Bytes } from '@/platform/crypto.types';

type Open = (body: string) => Promise<Bytes>;
type Waiting = { body: string; done(plaintext: Bytes): void; failed(reason: unknown): void };

/** So long messages are opened at a stretch: the screen wants to be drawn between two transactions. */
const STRETCH_MS = 8;

/**
 * Messages that wait are opened one after another in the same transaction: a commit takes many times as long as opening one. Each has its
 * own outcome, since one that doesn't open changes nothing. None is given out before what all of them changed is stored.
 */
export function openTogether(transaction: (task: (open: Open) => Promise<void>) => Promise<void>): Open {
  const waiting: Waiting[] = [];
  let isOpening = false;

  async function openSome() {
    const taken: Waiting[] = [];
    const outcomes: (() => void)[] = [];
    try {
      await transaction(async (open) => {
        const end = performance.now() + STRETCH_MS;
        for (let next = waiting.shift(); next; next = performance.now() < end ? waiting.shift() : undefined) {
          const { body, done, failed } = next;
          taken.push(next);
          const outcome = await open(body).then(
            (plaintext) => () => done(plaintext),
            (reason) => () => failed(reason),
          );
          outcomes.push(outcome);
        }
      });
      for (const tell of outcomes) tell();
    } catch (failure) {
      // Without a transaction nobody was taken.
      for (const { failed } of taken.length ? taken : waiting.splice(0)) failed(failure);
    }
  }

  async function openAll() {
    isOpening = true;
    while (waiting.length) await openSome();
    isOpening = false;
  }

  return (body) =>
    new Promise((done, failed) => {
      waiting.push({ body, done, failed });
      if (!isOpening) void openAll();
    });
}
