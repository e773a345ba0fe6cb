/*
 * Leaves calls to the app alone: it rings there, and the microphone is ready at once.
 */
import type { PhoneCalls } from './phone-calls.types';

const nothing = () => {};

export const phoneCalls: PhoneCalls = {
  ringInApp: true,
  microphoneReady: async () => {},
  ring: nothing,
  start: nothing,
  connected: nothing,
  muted: nothing,
  end: nothing,
  listen: () => nothing,
  watchEar: nothing,
};
