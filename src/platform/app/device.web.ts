import { v4 } from 'uuid';
import { browserName } from './browser-name';
import type { Device } from './device.types';

const KEY = 'mivra-device-id';

/** A browser has no identifier of its own: a random one is kept for as long as the browser keeps the page's data, also over a sign-out. */
export const device: Device = {
  async uniqueId() {
    const known = localStorage.getItem(KEY);
    if (known) return known;
    const id = v4();
    localStorage.setItem(KEY, id);
    return id;
  },
  model: () => 'Browser',
  name: () => browserName(navigator.userAgent),
};
