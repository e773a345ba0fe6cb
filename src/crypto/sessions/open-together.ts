import type { Queries } from '@/data/database';
import { nextTask } from '@/platform/basics/clock';
import type { Bytes } from '@/platform/crypto/crypto.types';

/** Something to be written in the transaction that is under way. */
export type Write = (tx: Queries) => Promise<unknown>;
/** A text with the fingerprint of the identity that has written it: of whose name it bears, the server is free to say anything. */
export type Opened = { plaintext: Bytes; identity: string };
/**
 * Says what becomes of a text that has just been opened: it is written together with the state that opened it, so that neither is ever
 * there without the other. What several texts of one transaction share is written once. It must not fail.
 */
export type Keep<Text = Bytes> = (text: Text, identity: string) => Write | undefined;

export type Open<Body> = (body: Body, keep?: Keep) => Promise<Opened>;
type Waiting<Body> = { body: Body; keep?: Keep; done(opened: Opened): void; failed(reason: unknown): void };

/** So long messages are opened at a stretch: the screen wants to be drawn in between. */
const STRETCH_MS = 8;

/** For a message that has a transaction to itself. */
export async function keepWithin(tx: Queries, opened: Opened, keep?: Keep): Promise<Opened> {
  await keep?.(opened.plaintext, opened.identity)?.(tx);
  return opened;
}

/**
 * Messages that wait are opened one after another in the same transaction: a commit takes many times as long as opening one. Each has its
 * own outcome, since one that doesn't open changes nothing. None is given out before what all of them changed is stored.
 */
export function openTogether<Body>(
  transaction: (task: (open: (body: Body) => Promise<Opened>, tx: Queries) => Promise<void>) => Promise<void>,
): Open<Body> {
  const waiting: Waiting<Body>[] = [];
  let isOpening = false;
  /** so many of the next ones get a transaction each: one among them may be what can't be stored */
  let alone = 0;
  /** How long the last commit took. A transaction opens messages for as long: fewer, and most of the time would go into commits. */
  let commitMs = 0;

  async function openSome() {
    const taken: Waiting<Body>[] = [];
    const outcomes: (() => void)[] = [];
    let opened = 0;
    try {
      await transaction(async (open, tx) => {
        const writes = new Set<Write>();
        const start = performance.now();
        const end = alone > 0 ? 0 : start + Math.max(STRETCH_MS, commitMs);
        let drawnAt = start;
        for (let next = waiting.shift(); next; next = performance.now() < end ? waiting.shift() : undefined) {
          if (performance.now() - drawnAt > STRETCH_MS) {
            await nextTask();
            drawnAt = performance.now();
          }
          const { body, keep, done, failed } = next;
          taken.push(next);
          const outcome = await open(body).then(
            (opened) => {
              const write = keep?.(opened.plaintext, opened.identity);
              if (write) writes.add(write);
              return () => done(opened);
            },
            (reason) => () => failed(reason),
          );
          outcomes.push(outcome);
        }
        for (const write of writes) await write(tx);
        opened = performance.now();
      });
      commitMs = performance.now() - opened;
      for (const tell of outcomes) tell();
    } catch (failure) {
      if (taken.length > 1) {
        waiting.unshift(...taken);
        alone = taken.length + 1;
      } else {
        // The transaction never began: everybody who waits is told.
        for (const { failed } of taken.length ? taken : waiting.splice(0)) failed(failure);
      }
    }
    if (alone > 0) alone--;
  }

  async function openAll() {
    isOpening = true;
    while (waiting.length) await openSome();
    isOpening = false;
  }

  return (body, keep) =>
    new Promise((done, failed) => {
      waiting.push({ body, keep, done, failed });
      if (!isOpening) void openAll();
    });
}
