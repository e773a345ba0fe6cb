/*
 * Loads and marks the safety number through one function, run, which sets the busy state, turns
 * failures into a text and discards outdated results. load and mark differ only in the task they
 * give it. Opening the sheet loads by itself; closing it or changing the contact makes a running
 * task's result void.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { getE2EErrorCode } from '@/crypto/e2e-error';
import type { SafetyNumber } from '@/crypto/sessions/safety-number';
import { useOwnDevice } from '@/device/device-provider';
import { log } from '@/platform/basics/log';
import { useRelease } from './use-release';

type State = { number?: SafetyNumber; isFound: boolean; busy?: 'loading' | 'updating'; error?: string };

/** What the person compares with a contact while the sheet is shown, and their mark for it. */
export function useSafetyNumber(isShown: boolean, contactId: string | undefined) {
  const encryption = useOwnDevice()?.encryption;
  const release = useRelease();
  const [state, setState] = useState<State>({ isFound: false });
  // Race: only the latest run may set the state; the sheet may have closed, or show somebody else.
  const latest = useRef({});

  const run = useCallback(async (busy: 'loading' | 'updating', task: () => Promise<Partial<State>>, complaint: string, error: string) => {
    // An empty object equals only itself, so it serves as a ticket. If a second run starts before
    // the first has ended, latest holds the second ticket and the first result is dropped.
    const own = {};
    latest.current = own;
    // Both kinds of run clear the old error. Loading also drops the number, while updating keeps
    // it on the screen.
    setState(({ number, isFound }) => ({ isFound, busy, ...(busy === 'updating' && { number }) }));
    const change = await task().catch((failure): Partial<State> => {
      if (getE2EErrorCode(failure) === 'NO_RECIPIENT_DEVICES') return { isFound: false, error: 'No device found for this contact.' };
      log.error(`[SafetyNumberBottomSheet] ${complaint}:`, failure);
      return { error };
    });
    if (latest.current === own) setState((before) => ({ ...before, ...change, busy: undefined }));
  }, []);

  // Without encryption or a contact the change is empty, and the state keeps what it had.
  const read = useCallback(async () => {
    if (!encryption || !contactId) return {};
    return { number: await encryption.getSafetyNumber(contactId), isFound: true };
  }, [encryption, contactId]);

  const load = useCallback(() => run('loading', read, 'Failed to load trust state', 'Failed to load safety number details.'), [run, read]);

  useEffect(() => {
    if (isShown && encryption && contactId) void load();
    // A fresh object matches no run's ticket, so nothing that is still under way can set the state
    // after this.
    return () => {
      latest.current = {};
    };
  }, [isShown, encryption, contactId, load]);

  const mark = () => {
    const { number } = state;
    if (!encryption || !contactId || !number) return;
    // The number that was on the screen goes along with the mark, so the mark is about what the
    // person compared. Whatever the answer, the number is read again; if it is no, the new number
    // appears with the request to compare once more. The error is set after the spread, so the
    // read can't overwrite it.
    const update = async () => {
      const isMarked = await encryption.setUserVerified(contactId, number, !number.isVerified);
      if (isMarked) release(contactId);
      return { ...(await read()), error: isMarked ? undefined : 'The safety number has just changed. Compare it again.' };
    };
    void run('updating', update, 'Failed to update verification', 'Failed to update verification status.');
  };

  return { ...state, load, mark };
}
