import { onClearPersonalData } from '../basics/clearing-steps';
import { log } from '../basics/log';
import { presentAddress } from '../disk/present-address';
import { openFastStore } from '../storage/fast-store';
import { appState } from './app-state';

const KEY = 'composers';
const store = () => openFastStore('being-written');
let read: (() => object) | undefined;

/** A phone ends the app once it is out of sight and its room is needed. */
appState.onChange((state) => {
  if (state === 'active' || !read) return;
  try {
    store().write(KEY, JSON.stringify(read()));
  } catch (failure) {
    log.warn('What is being written ends with the app:', failure);
  }
});
onClearPersonalData('what is being written', () => store().clear());

const withPresentFiles = (_key: string, value: unknown) => (typeof value === 'string' ? presentAddress(value) : value);

/** For a window that is made anew, as for another size of texts, and for the app after its end. */
export const keptAcrossReload = {
  follow(composers: () => object) {
    read = composers;
  },
  take(): object {
    if (read) return read();
    try {
      return JSON.parse(store().read(KEY) ?? '{}', withPresentFiles);
    } catch (failure) {
      log.warn('What was being written is lost:', failure);
      return {};
    }
  },
};
