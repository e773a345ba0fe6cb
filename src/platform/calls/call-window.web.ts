import type { CallWindow } from './call-window.types';

const NAME = 'mivra:call';
let release = () => {};

export const callWindow: CallWindow = {
  take() {
    release();
    void navigator.locks.request(NAME, () => new Promise<void>((done) => (release = done)));
  },
  leave: () => release(),
  async isTaken() {
    const { held = [] } = await navigator.locks.query();
    return held.some(({ name }) => name === NAME);
  },
};
