/*
 * Finds where the device is, turns that into the place that a message carries, and helps to show
 * such a place on a map. A position is asked for only after the permission was checked; building
 * the place then drops what wasn't measured and may add an address. Failures of finding are thrown
 * with a sentence for the person, while those of opening a maps app end in an alert.
 */
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { once } from '@/platform/basics/once';
import { settings } from '@/platform/basics/settings';
import { alerts } from '@/platform/system/alerts';
import { openMaps } from '@/platform/system/maps-app';
import { positioning } from '@/platform/system/position';
import type { CurrentPosition, PositionError } from '@/platform/system/position.types';
import { LocationPermissionUtil } from './location-permission';
import { formatAddress, reverseGeocode } from './reverse-geocode';

/** The place that a message carries. */
export type LocationData = {
  latitude: number;
  longitude: number;
  accuracy?: number;
  altitude?: number;
  heading?: number;
  speed?: number;
  timestamp: number;
  address?: string;
};

/**
 * Options of a call replace these key by key: { timeout: 5_000 } leaves the other two as they are.
 * Times are in milliseconds.
 */
const DEFAULT_CONFIG = { enableHighAccuracy: false, timeout: 15_000, maximumAge: 10_000 };

const SENTENCES: Record<number, string> = {
  1: 'Location permission denied. Please enable location access in your device settings and try again.',
  2: 'Location services unavailable. Please enable GPS/location services on your device and try again.',
  3: 'Location request timed out. Please ensure you have a clear view of the sky and try again.',
};

const EARTH_RADIUS = 6_371_000;
const inRadians = (degrees: number) => (degrees * Math.PI) / 180;

/** Once: each map in a conversation asks, with every drawing. */
const noteNoPictures = once(() => log.warn('[LocationService] Mapbox access token not configured'));

export const LocationService = {
  reverseGeocode,
  formatAddress,

  /** The address of a map's picture; nothing where no service draws any. */
  generateStaticMapUrl(latitude: number, longitude: number, size: { width: number; height: number; zoom: number }): string | null {
    const values: Record<string, number> = { latitude, longitude, ...size };
    if (!settings.mapPictureUrl) noteNoPictures();
    // A placeholder without a value stays as it stands: with zoom 14, "{zoom}/{style}" becomes
    // "14/{style}".
    return settings.mapPictureUrl.replace(/\{(\w+)\}/g, (whole: string, name: string) => String(values[name] ?? whole)) || null;
  },

  async openInMaps(latitude: number, longitude: number, label?: string) {
    try {
      // False leads to the advice to install an app, a rejection to the general alert; the caller
      // is told of neither.
      if (await openMaps(latitude, longitude, label)) return;
      alerts.show('Unable to open maps', 'Please install a maps application to view locations.', [{ text: 'OK' }]);
    } catch (failure) {
      log.error('[LocationService] Error opening maps:', failure);
      alerts.show('Error', 'Unable to open location in maps application.', [{ text: 'OK' }]);
    }
  },

  async createLocationData(position: CurrentPosition, withAddress = true): Promise<LocationData> {
    const { latitude, longitude, accuracy, altitude, heading, speed } = position;
    // Compares with null and undefined instead of testing for truth, because 0 is a measurement:
    // speed 0 stays, heading null goes.
    const measured = Object.entries({ accuracy, altitude, heading, speed }).filter(([, value]) => value !== null && value !== undefined);
    // A failed lookup can't lose the place, since reverseGeocode then gives coordinates as the
    // address. Without an address, the key is absent.
    const address = withAddress ? { address: (await reverseGeocode(latitude, longitude)).address } : {};
    // The time is that of building this place, not of measuring the position.
    return { latitude, longitude, ...Object.fromEntries(measured), timestamp: clock.now(), ...address };
  },

  /** @public A place for trying things out where no device knows its own. */
  getMockLocation: (): CurrentPosition => ({
    latitude: 37.7749,
    longitude: -122.4194,
    accuracy: 10,
    altitude: 50,
    heading: 90,
    speed: 0,
  }),

  /** Its failure's message is for the person. The permission has to be there. */
  async getCurrentLocation(options: Partial<typeof DEFAULT_CONFIG> = {}): Promise<CurrentPosition> {
    const { isGranted, status } = await LocationPermissionUtil.checkLocationPermission();
    if (!isGranted) {
      log.error('[LocationService] Location permission not granted:', status);
      throw new Error('Location permission not granted');
    }
    try {
      return await positioning.current({ ...DEFAULT_CONFIG, ...options });
    } catch (failure) {
      const { code, message } = failure as PositionError;
      log.error('[LocationService] Geolocation API error:', failure);
      // A code without a sentence passes on the platform's own message, as in "Failed to get
      // location: Location error: provider gone".
      throw new Error(`Failed to get location: ${SENTENCES[code] ?? `Location error: ${message}`}`);
    }
  },

  /** in metres */
  calculateDistance(latitude: number, longitude: number, otherLatitude: number, otherLongitude: number): number {
    const [from, to] = [inRadians(latitude), inRadians(otherLatitude)];
    // a = sin²(Δφ/2) + cos φ1 · cos φ2 · sin²(Δλ/2)
    const a = Math.sin((to - from) / 2) ** 2 + Math.cos(from) * Math.cos(to) * Math.sin(inRadians(otherLongitude - longitude) / 2) ** 2;
    // From 10, 20 to 11, 20 the angle is one degree, 0.0174533 radians, which gives about 111,195
    // metres. Crossing the 180th meridian needs no special case, because the squared sine is the
    // same for 358 degrees as for 2.
    return EARTH_RADIUS * 2 * Math.atan2(Math.sqrt(a), Math.sqrt(1 - a));
  },
};
