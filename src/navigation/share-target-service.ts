import { openWhenSignedIn } from './open-conversation';
import { ROUTES } from './routes';
import { ShareIntentModule, type ShareListener } from './share-intent';
import type { ShareItem } from './share-items';

/** Keeps what another app has shared until it is sent or its screen is left, and brings the person to that screen. */
export class ShareTargetService {
  private static service: ShareTargetService | undefined;
  private readonly listeners = new Set<ShareListener>();
  private pendingShareData: ShareItem[] = [];

  static getInstance(): ShareTargetService {
    ShareTargetService.service ??= new ShareTargetService();
    return ShareTargetService.service;
  }

  initialize = () => ShareIntentModule.addListener(this.handleCustomSharedData);

  cleanup = () => {
    ShareIntentModule.removeListener(this.handleCustomSharedData);
    this.clearPendingShareData();
  };

  /** Whoever isn't signed in does that first. A later share takes the place of an earlier one. */
  private handleCustomSharedData = (items: ShareItem[]) => {
    this.pendingShareData = items;
    openWhenSignedIn({ name: ROUTES.SHARE_TARGET });
    this.tell(items);
  };

  private tell(items: ShareItem[]) {
    for (const listener of [...this.listeners]) listener(items);
  }

  addListener = (listener: ShareListener) => void this.listeners.add(listener);
  removeListener = (listener: ShareListener) => void this.listeners.delete(listener);

  getPendingShareData = (): ShareItem[] => [...this.pendingShareData];
  /** @public */
  hasPendingShareData = () => this.pendingShareData.length > 0;
  /** Who listens hears of it by an empty list. */
  clearPendingShareData = () => {
    this.pendingShareData = [];
    this.tell([]);
  };

  /** For a share from within the app: only who listens already hears of it. @public */
  shareInternally = (items: ShareItem[]) => this.tell(items.map((item) => ({ ...item, source: 'internal' })));

  /** @public */
  determineContentType(item: ShareItem): 'image' | 'video' | 'file' | 'url' | 'text' {
    if ('data' in item) return item.data.startsWith('http') ? 'url' : 'text';
    const [, kind] = /^(image|video)\//.exec(item.mimeType) ?? [];
    return (kind as 'image' | 'video' | undefined) ?? 'file';
  }
}
