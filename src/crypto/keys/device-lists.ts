import { eq } from 'drizzle-orm';
import type { Queries } from '@/data/database';
import { signalDeviceLists as lists } from '@/data/schema/keys';

/**
 * Remembers which devices the server named for a person, and since when. Whoever is added later must not get what was written before, but
 * somebody who had just signed in when it was written may.
 */
export class DeviceLists {
  constructor(private readonly db: Queries) {}

  private async last(userId: string) {
    const [list] = await this.db.select().from(lists).where(eq(lists.id, userId)).limit(1);
    return list;
  }

  /** Devices go by the decimal text of their numbers. That there are none is no news of somebody who had some. */
  async note(userId: string, deviceIds: string[], askedAt: number) {
    if (!deviceIds.length) return;
    const last = await this.last(userId);
    const since = Object.fromEntries(deviceIds.map((id) => [id, last?.since[id] ?? last?.askedAt ?? askedAt]));
    if (last) await this.db.update(lists).set({ askedAt, since }).where(eq(lists.id, userId));
    else await this.db.insert(lists).values({ id: userId, askedAt, since });
  }

  hasDevices = async (userId: string) => Boolean(await this.last(userId));

  /** The earliest moment, in milliseconds, at which the device can have signed in. Nothing while nobody has asked for the person's devices. */
  async since(userId: string, deviceId: string): Promise<number | undefined> {
    const last = await this.last(userId);
    return last?.since[deviceId] ?? last?.askedAt;
  }
}
