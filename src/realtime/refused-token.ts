import { triggerTokenRefresh } from '@/api/token-refresh';
import { clock } from '@/platform/clock';

const PAUSE_MS = 60_000;
let lastTime = 0;

/**
 * The server takes a token no more that this device's clock may still hold to be good. A refusal can have other reasons, and every new
 * token means a new socket, so this helps once a minute. Gives false when there is no new one to be had.
 */
export async function renewRefusedToken(): Promise<boolean> {
  if (clock.now() - lastTime < PAUSE_MS) return true;
  lastTime = clock.now();
  return triggerTokenRefresh(true);
}
