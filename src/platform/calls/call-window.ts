import type { CallWindow } from './call-window.types';

/** A phone has one window. */
export const callWindow: CallWindow = { take() {}, leave() {}, isTaken: async () => false };
