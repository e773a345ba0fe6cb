import type { PermissionStatus } from './permissions.types';

export type CurrentPosition = {
  latitude: number;
  longitude: number;
  /** in metres */
  accuracy: number | null;
  altitude: number | null;
  /** in degrees */
  heading: number | null;
  /** in metres a second */
  speed: number | null;
};

/** The codes that all platforms know: refused, switched off, too slow. */
export class PositionError extends Error {
  constructor(
    readonly code: 1 | 2 | 3 | 0,
    message: string,
  ) {
    super(message);
  }
}

/** "always" is for a place that is also told while the app is closed. */
export type LocationPermission = 'whenInUse' | 'always';

export type Positioning = {
  /** Without asking the person. */
  check(kind: LocationPermission): Promise<PermissionStatus>;
  request(kind: LocationPermission): Promise<PermissionStatus>;
  /** Fails with a `PositionError`. */
  current(options: { enableHighAccuracy: boolean; timeout: number; maximumAge: number }): Promise<CurrentPosition>;
  /** where a person allows it again, in the words that the system uses */
  settings: string;
  /** what to look for there when the place is needed always, where the system asks for that apart */
  alwaysHint: string;
  /** Fails where an app can't lead there. */
  openSettings(): Promise<void>;
};
