/*
 * Offers a text through the browser's share menu, or copies it where `canShare` is absent or says
 * no.
 */
import type { ShareText } from './share-text.types';

export const shareText: ShareText = async (text) => {
  if (navigator.canShare?.({ text })) {
    // Closing the menu is no failure.
    await navigator.share({ text }).catch((failure) => {
      if (failure.name !== 'AbortError') throw failure;
    });
    return 'offered';
  }
  await navigator.clipboard.writeText(text);
  return 'copied';
};
