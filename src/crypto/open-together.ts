import type { Bytes } from '@/platform/crypto.types';

type Open = (body: string) => Promise<Bytes>;
type Waiting = { body: string; done(plaintext: Bytes): void; failed(reason: unknown): void };

/**
 * Messages that wait for the same transaction are opened in it one after another: a commit takes many times as long as opening one.
 * Each has its own outcome, since one that doesn't open changes nothing. None is given out before what all of them changed is stored.
 */
export function openTogether(transaction: (task: (open: Open) => Promise<void>) => Promise<void>): Open {
  const waiting: Waiting[] = [];

  async function openAll() {
    const outcomes: (() => void)[] = [];
    let taken = waiting;
    try {
      await transaction(async (open) => {
        taken = waiting.splice(0);
        for (const { body, done, failed } of taken) {
          const outcome = await open(body).then(
            (plaintext) => () => done(plaintext),
            (reason) => () => failed(reason),
          );
          outcomes.push(outcome);
        }
      });
      for (const tell of outcomes) tell();
    } catch (failure) {
      for (const { failed } of taken.splice(0)) failed(failure);
    }
  }

  return (body) =>
    new Promise((done, failed) => {
      // Whoever comes first takes the others along.
      if (waiting.push({ body, done, failed }) === 1) void openAll();
    });
}
