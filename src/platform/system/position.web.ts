/*
 * Answers for the position with the browser's geolocation. The state of the permission can be
 * looked up, but asking for it means requesting a position, so `request` goes through `current`
 * and reads the outcome from its error code.
 */
import { permissions } from './permissions';
import type { PermissionStatus } from './permissions.types';
import { type CurrentPosition, PositionError, type Positioning } from './position.types';

async function check(): Promise<PermissionStatus> {
  if (!navigator.geolocation) return 'unavailable';
  // Without a Permissions API, or when the query fails, the answer stays undefined and counts as
  // 'denied', like 'prompt': asking is still possible.
  const answer = await navigator.permissions?.query({ name: 'geolocation' }).catch(() => undefined);
  return answer?.state === 'granted' ? 'granted' : answer?.state === 'denied' ? 'blocked' : 'denied';
}

const current: Positioning['current'] = (options) =>
  new Promise<CurrentPosition>((done, failed) =>
    navigator.geolocation.getCurrentPosition(
      ({ coords: { latitude, longitude, accuracy, altitude, heading, speed } }) =>
        done({ latitude, longitude, accuracy, altitude, heading: Number.isNaN(heading) ? null : heading, speed }),
      ({ code, message }) => failed(new PositionError(code as 1 | 2 | 3, message)),
      options,
    ),
  );

export const positioning: Positioning = {
  check,
  /** A browser asks when the position is wanted, and not before. */
  async request() {
    const known = await check();
    if (known !== 'denied') return known;
    try {
      await current({ enableHighAccuracy: false, timeout: 15_000, maximumAge: 10_000 });
      return 'granted';
    } catch (failure) {
      // Code 1 is a refusal. With 2 or 3 no position was found, which doesn't speak against the
      // permission.
      return (failure as PositionError).code === 1 ? 'blocked' : 'granted';
    }
  },
  current,
  settings: "the browser's settings for this page",
  alwaysHint: '',
  openSettings: permissions.openSettings,
};
