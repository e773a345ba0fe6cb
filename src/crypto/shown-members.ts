import { and, eq, notInArray } from 'drizzle-orm';
import type { Queries } from '@/data/power-sync-manager';
import { conversationParticipants as participants } from '@/data/schema/conversations';
import { wait } from '@/platform/clock';
import { Withheld } from './withheld';

const PAUSE_MS = 100;
/** so often it is looked for the row of somebody who has just joined */
const LOOKS = 20;

/** Fails unless the person can see all of these users among the members of the group: whoever is named by the server alone would read along unseen. */
export type RequireShown = (conversationId: string, userIds: string[]) => Promise<void>;

export const shownMembers =
  (db: Queries): RequireShown =>
  async (conversationId, userIds) => {
    const isMember = and(eq(participants.conversationId, conversationId), notInArray(participants.status, ['left', 'deleted']));
    for (let look = 1; ; look++) {
      const rows = await db.select({ userId: participants.userId }).from(participants).where(isMember);
      const members = new Set(rows.map(({ userId }) => userId));
      const unseen = userIds.find((userId) => !members.has(userId));
      if (!unseen) return;
      if (look === LOOKS) throw new Withheld('not-shown', unseen);
      await wait(PAUSE_MS);
    }
  };
