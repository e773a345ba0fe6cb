/*
 * Keeps a stored list of the devices that could not be given a sender key, one entry per
 * conversation, user and device. Recording and clearing both go through `change`, which reads the
 * whole map, lets its caller alter it in place, and writes it back only when told that something
 * changed. Failures of reading and writing are logged and go no further.
 */
import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { workQueue } from '@/platform/basics/work-queue';
import { keyValue } from '@/platform/storage/key-value';
import type { Device } from '../sessions/device-address';

export type DistributionFailure = Device & { error: string };

type DistributionFailureEntry = {
  conversationId: string;
  userId: string;
  deviceId: string;
  /** the last one's message */
  error: string;
  retryCount: number;
  firstFailedAt: string;
  lastFailedAt: string;
};
type FailureMap = Record<string, DistributionFailureEntry>;

const NAME = 'e2e:sender-key-distribution-failures:v1';

/**
 * Each change rewrites the whole map, so they all queue under one name: if two overlapped, the
 * later write would lose what the other had noted.
 */
const inTurn = workQueue();
const makeKey = (conversationId: string, { userId, deviceId }: Device) => `${conversationId}:${userId}:${deviceId}`;

async function readFailureMap(): Promise<FailureMap> {
  try {
    // An absent or empty value gives an empty map; text that is no JSON gives one too, by way of
    // the catch.
    return JSON.parse((await keyValue.read(NAME)) || 'null') ?? {};
  } catch (failure) {
    log.warn('[E2E] Failed to read sender key distribution failures:', failure);
    return {};
  }
}

const writeFailureMap = (map: FailureMap) =>
  keyValue
    .write(NAME, JSON.stringify(map))
    .catch((failure) => log.warn('[E2E] Failed to write sender key distribution failures:', failure));

/** What can't be written down is no reason to stop a message. */
const change = (apply: (map: FailureMap) => boolean) =>
  inTurn(NAME, async () => {
    const map = await readFailureMap();
    if (apply(map)) await writeFailureMap(map);
  });

/** Notes which devices could not be given a key, since when and how often. */
export async function recordDistributionFailures(conversationId: string, failures: DistributionFailure[]) {
  if (!failures.length) return;
  await change((map) => {
    const now = clock.iso();
    for (const { userId, deviceId, error } of failures) {
      const key = makeKey(conversationId, { userId, deviceId });
      // A device that fails a second time goes from 1 to 2 and keeps its `firstFailedAt`; only a
      // new entry starts at `now`.
      const { retryCount = 0, firstFailedAt = now } = map[key] ?? {};
      map[key] = { conversationId, userId, deviceId, error, retryCount: retryCount + 1, firstFailedAt, lastFailedAt: now };
    }
    return true;
  });
}

/** These devices have got their key. */
export async function clearDistributionFailures(conversationId: string, deliveries: Device[]) {
  if (!deliveries.length) return;
  await change((map) => {
    // Devices without an entry drop out here, so a delivery that had no failure noted costs no
    // write.
    const known = deliveries.map((device) => makeKey(conversationId, device)).filter((key) => key in map);
    for (const key of known) delete map[key];
    return known.length > 0;
  });
}

onClearPersonalData('failed deliveries of keys', () => keyValue.remove(NAME));
