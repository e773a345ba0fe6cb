import { log } from '@/platform/basics/log';
import { shareIntake } from '@/platform/system/share-intake';
import { itemsOfLink, itemsOfPayload, type ShareItem } from './share-items';

export type ShareListener = (items: ShareItem[]) => void;

const listeners = new Set<ShareListener>();
let stop = () => {};

function handleShareData(items: ShareItem[]) {
  if (!items.length) log.warn('ShareIntentModule: No valid share data');
  else
    for (const listener of [...listeners])
      try {
        listener(items);
      } catch (failure) {
        log.error('Error in ShareIntentModule listener:', failure);
      }
}

/** The way in for what other apps share, as one list whatever it comes by. */
export const ShareIntentModule = {
  addListener(listener: ShareListener) {
    if (!listeners.size) stop = shareIntake.onShare((payload) => handleShareData(itemsOfPayload(payload, shareIntake.folder)));
    listeners.add(listener);
  },
  removeListener(listener: ShareListener) {
    if (listeners.delete(listener) && !listeners.size) stop();
  },
  /** Browsers bring shares by link; an iPhone's says that there is one. False for a link that is none. */
  takeLink(url: string): boolean {
    if (/^mivra:\/\/expo-sharing\b/i.test(url)) {
      void shareIntake.checkPendingNow();
      return true;
    }
    const items = itemsOfLink(url, shareIntake.folder);
    if (items) handleShareData(items);
    return Boolean(items);
  },
  /** Phones keep shares until they are taken, which also happens by itself whenever the app comes to the front. */
  checkPendingNow: () => shareIntake.checkPendingNow(),
};
