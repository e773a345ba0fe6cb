import { ProtocolAddress } from '../signal/store';

/** A device by the id under which it registered with the server. */
export type Device = { userId: string; deviceId: string };

const LARGEST = 2 ** 31 - 1;

/** The device's number in the pairwise protocol, 1 to 2147483647. Sessions and trust states go by it. */
export function deviceIdToNumeric(deviceId: string | null | undefined): number {
  if (!deviceId) return 1;
  const number = /^[0-9]+$/.test(deviceId) ? Number(deviceId) : 0;
  if (number > 0 && number < LARGEST) return number;
  let hash = 5381;
  for (let at = 0; at < deviceId.length; at++) hash = (Math.imul(hash, 33) + deviceId.charCodeAt(at)) >>> 0;
  return hash & LARGEST || 1;
}

export const normalizeDeviceId = (deviceId: string | null | undefined) => (deviceId ? String(deviceIdToNumeric(deviceId)) : '');

export const protocolAddress = ({ userId, deviceId }: Device) => new ProtocolAddress(userId, deviceIdToNumeric(deviceId));

/** Reads "user.device" or "user:device". A bound device counts more: a user's id alone may look like an address. */
export function parseSignalAddress(identifier: unknown, boundDeviceId?: string): Device {
  if (typeof identifier !== 'string') {
    const userId = String(identifier ?? '');
    return { userId, deviceId: normalizeDeviceId(boundDeviceId || userId) };
  }
  const end = identifier.lastIndexOf(identifier.includes('.') ? '.' : ':');
  const [userId, deviceId] = end < 0 ? [] : [identifier.slice(0, end), identifier.slice(end + 1)];
  return { userId: userId || identifier, deviceId: normalizeDeviceId(boundDeviceId || deviceId || identifier) };
}
