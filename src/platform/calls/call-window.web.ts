import type { CallWindow } from './call-window.types';

const NAME = 'mivra:call';
let release = () => {};

export const callWindow: CallWindow = {
  take() {
    release();
    // Whoever leaves before the browser has given it out doesn't keep it.
    const left = new Promise<void>((done) => {
      release = done;
    });
    void navigator.locks.request(NAME, () => left);
  },
  leave: () => release(),
  async isTaken() {
    const { held = [] } = await navigator.locks.query();
    return held.some(({ name }) => name === NAME);
  },
};
