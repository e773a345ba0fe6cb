/*
 * Asks the geocoder that the settings name for the address at a pair of coordinates. Each thing
 * that goes wrong on the way is thrown inside the function and caught there, so a single fallback
 * turns it into numbers.
 */
import { log } from '@/platform/basics/log';
import { settings } from '@/platform/basics/settings';
import { userAgent } from '@/platform/network/user-agent';

type Parts = Record<string, string | undefined>;
export type ReverseGeocodeResult = {
  address: string;
  displayName?: string;
  details?: { houseNumber?: string; street?: string; city?: string; state?: string; country?: string; postalCode?: string };
};

const TIME_MS = 10_000;
/**
 * The first that is neither missing nor empty counts.
 */
const cityOf = ({ city, town, village }: Parts) => city || town || village;

/**
 * Parts that are missing leave no stray comma: a road and a town alone give "Main Street, Ulm".
 */
export const formatAddress = (parts: Parts): string =>
  [parts.house_number, parts.road, cityOf(parts), parts.state, parts.country].filter(Boolean).join(', ') || 'Unknown location';

const inNumbers = (latitude: number, longitude: number, digits: number) => `${latitude.toFixed(digits)}, ${longitude.toFixed(digits)}`;

/** What people call a place. Where nobody can tell, its coordinates: this never fails. */
export async function reverseGeocode(latitude: number, longitude: number): Promise<ReverseGeocodeResult> {
  const end = new AbortController();
  // The signal also covers reading the body, so a reply that stalls halfway ends in the fallback
  // too.
  const timer = setTimeout(() => end.abort(), TIME_MS);
  try {
    if (!settings.geocoderUrl) throw new Error('No service for addresses is set.');
    const query = `format=json&lat=${latitude}&lon=${longitude}&zoom=18&addressdetails=1`;
    const response = await fetch(`${settings.geocoderUrl}/reverse?${query}`, { headers: userAgent('Mivra/1.0'), signal: end.signal });
    if (!response.ok) throw new Error(`Geocoding request failed: ${response.status}`);
    const reply = await response.json();
    // A reply with a good status may still carry an error.
    if (reply.error) throw new Error(`Geocoding error: ${reply.error}`);
    // Without an address the details are all undefined, and display_name alone can save the result
    // from "Unknown location".
    const parts: Parts = reply.address ?? {};
    return {
      address: reply.display_name || formatAddress(parts),
      displayName: reply.display_name,
      details: {
        houseNumber: parts.house_number,
        street: parts.road || parts.pedestrian || parts.path,
        city: cityOf(parts),
        state: parts.state,
        country: parts.country,
        postalCode: parts.postcode,
      },
    };
  } catch (failure) {
    log.warn('[LocationService] Error reverse geocoding:', failure);
    return { address: inNumbers(latitude, longitude, 6), displayName: `Location at ${inNumbers(latitude, longitude, 4)}` };
  } finally {
    clearTimeout(timer);
  }
}
