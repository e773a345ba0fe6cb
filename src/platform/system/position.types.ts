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

export type Positioning = {
  /** Without asking the person. */
  check(): Promise<PermissionStatus>;
  request(): Promise<PermissionStatus>;
  /** Fails with a `PositionError`. */
  current(options: { enableHighAccuracy: boolean; timeout: number; maximumAge: number }): Promise<CurrentPosition>;
  /** where a person allows it again, in the words that the system uses */
  settings: string;
  /** Nothing where an app can't lead there. */
  openSettings?: () => Promise<void>;
};
