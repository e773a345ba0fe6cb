import { clock } from '@/platform/basics/clock';
import { keyValue } from '@/platform/storage/key-value';

const AGAIN_AFTER_MS = 7 * 86_400_000;
const keyOf = (userId: string) => `@mivra_backup_offer_${userId}`;

/** Whoever has no backup yet is asked again, but not at every start. */
export async function isOfferDue(userId: string): Promise<boolean> {
  const putOffAt = Number(await keyValue.read(keyOf(userId)).catch(() => null));
  return !putOffAt || Math.abs(clock.now() - putOffAt) >= AGAIN_AFTER_MS;
}

export const putOffOffer = (userId: string) => keyValue.write(keyOf(userId), String(clock.now()));
