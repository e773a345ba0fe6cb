/*
 * Asks the platform for time to go on working in the background, and leaves Android a task for
 * when the line is back. `take` begins that time and returns the function that gives it up.
 * `running` and `outgoing` are shared with the headless tasks, which read them when they start.
 */
import { requireOptionalNativeModule } from 'expo';
import { AppRegistry } from 'react-native';
import { wait } from '../basics/clock';
import { log } from '../basics/log';
import type { BackgroundTime } from './background-time.types';

type Module = {
  begin(): Promise<void>;
  /** only iOS: Android's time ends with the task of the scripts */
  end?(): Promise<void>;
  /** only Android */
  wakeWithLine?(afterMs: number): Promise<void>;
};
const module = requireOptionalNativeModule<Module>('BackgroundTime');
const complain = (failure: unknown) => log.warn('The app rests as soon as nobody sees it:', failure);

/** Lines are closed a moment after nobody needs them any more. */
const CLOSING_MS = 1000;
let running: Promise<void> | undefined;
let outgoing: (() => Promise<unknown>) | undefined;

if (process.env.EXPO_OS === 'android') {
  // A headless task lasts as long as its promise, so this one ends when `release` settles the
  // promise it was given, or at once if nothing is running.
  AppRegistry.registerHeadlessTask('BackgroundTime', () => async () => running);
  AppRegistry.registerHeadlessTask('LineIsBack', () => async () => {
    await outgoing?.();
    await wait(CLOSING_MS);
  });
}

export const backgroundTime: BackgroundTime = {
  // iOS gives half a minute.
  longestMs: process.env.EXPO_OS === 'ios' ? 25_000 : 50_000,
  take() {
    let release = () => {};
    const taken = new Promise<void>((done) => {
      release = done;
    });
    running = taken;
    const begun = module?.begin().catch(complain);
    return () => {
      release();
      // A later `take` has replaced this one; ending the native time now would cut that one short.
      if (running !== taken) return;
      running = undefined;
      // Waiting for `begin` keeps `end` from overtaking it. As `complain` has caught any failure
      // by then, `end` is called even after a `begin` that failed.
      void begun?.then(() => module?.end?.()).catch(complain);
    };
  },
  onceOnline(task, afterMs) {
    // One task is kept at a time: a later call replaces the earlier one.
    outgoing = task;
    module?.wakeWithLine?.(afterMs).catch(complain);
  },
};
