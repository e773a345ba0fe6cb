import { and, eq, inArray, isNotNull, ne, or } from 'drizzle-orm';
import type { Queries } from '@/data/database';
import { signalTrustState as trust } from '@/data/schema/keys';
import { log } from '@/platform/basics/log';
import { secrets } from '@/platform/storage/secrets';
import { SIGNAL_KEYCHAIN } from '../constants';

const { TRUST } = SIGNAL_KEYCHAIN;
export type TrustRow = typeof trust.$inferInsert;

/**
 * Which devices are the person's own, and whose numbers they have compared, outlives a sign-out beside the keys: else whoever was asked about a
 * stranger's device would take it for theirs after the next sign-in.
 */
export async function keepTrust(db: Queries, ownId: string) {
  const compared = db
    .select({ userId: trust.userId })
    .from(trust)
    .where(or(isNotNull(trust.verifiedAt), eq(trust.needsAgreement, true)));
  const rows = await db
    .select()
    .from(trust)
    .where(
      or(and(eq(trust.userId, ownId), eq(trust.trustLevel, 'verified')), and(ne(trust.userId, ownId), inArray(trust.userId, compared))),
    )
    .orderBy(trust.id);
  const text = JSON.stringify(rows);
  if (text !== (await secrets.read(TRUST))) await secrets.write(TRUST, TRUST, text);
}

export async function keptTrust(): Promise<TrustRow[]> {
  const text = await secrets.read(TRUST);
  try {
    return JSON.parse(text ?? '[]');
  } catch (failure) {
    log.error('[E2E] Whose keys the person trusts could not be read:', failure);
    return [];
  }
}
