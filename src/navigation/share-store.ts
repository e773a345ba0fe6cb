import { create } from 'zustand';
import { newId } from '@/platform/basics/ids';
import { openWhenSignedIn } from './open-conversation';
import { ROUTES } from './routes';
import type { ShareItem } from './share-items';

type Share = { id: string; items: ShareItem[] };

/** What another app has shared, until it is sent or its screen is left. */
export const useShareStore = create<{ share: Share | null }>(() => ({ share: null }));

/** Brings the person to the share screen, after signing in if need be. A later share takes the place of an earlier one. */
export function receiveShare(items: ShareItem[]) {
  if (!items.length) return;
  useShareStore.setState({ share: { id: newId(), items } });
  openWhenSignedIn({ name: ROUTES.SHARE_TARGET });
}
