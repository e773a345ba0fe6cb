import { createNavigationContainerRef } from '@react-navigation/native';
import { wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import type { RouteParams } from './route-params';

/** For services outside screens. Not ready until the root's navigation container is. */
export const navigationRef = createNavigationContainerRef<RouteParams>();

/** False when it takes too long. Whoever opens a conversation needn't wait: see open-conversation.ts. @public */
export async function waitForNavigationReady(tries = 10, spacing = 100): Promise<boolean> {
  for (let left = tries; !navigationRef.isReady(); left--) {
    if (!left) {
      log.warn('[waitForNavigationReady] Navigation not ready after timeout');
      return false;
    }
    await wait(spacing);
  }
  return true;
}
