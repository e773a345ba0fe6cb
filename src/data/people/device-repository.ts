import type { CommonPowerSyncDatabase } from '@powersync/common';
import { and, desc, eq, type SQL } from 'drizzle-orm';
import { clock } from '@/platform/basics/clock';
import type { Database } from '../database';
import { readOr } from '../read-or';
import { type Device, devices } from '../schema/people';
import { type Moment, timeOrNull } from '../time-text';
import type { WatchableQuery } from '../watched-query';

/** What a device calls itself, by the id of its row. */
export async function deviceIdOf(powerSync: CommonPowerSyncDatabase, id: string): Promise<string | null | undefined> {
  const row = await powerSync.getOptional<{ device_id: string | null }>('SELECT device_id FROM devices WHERE id = ?', [id]);
  return row?.device_id;
}

/** The devices of people and their push tokens, as the server knows them. A row's `id` is the server's, its `deviceId` the device's own. */
export class DeviceRepository {
  constructor(private readonly db: Database) {}

  getAllDevices(userId: string): Promise<Device[]> {
    return readOr([], 'Failed to get devices:', () => this.newestFirst(userId).execute());
  }

  /** The same, to be kept current. */
  watchAllDevices(userId: string): WatchableQuery<Device[]> {
    return { toSQL: () => this.newestFirst(userId).toSQL(), execute: () => this.getAllDevices(userId) };
  }

  getDeviceByDeviceId(userId: string, deviceId: string): Promise<Device | undefined> {
    return readOr(undefined, 'Failed to get device by deviceId:', () =>
      this.first(and(eq(devices.userId, userId), eq(devices.deviceId, deviceId))),
    );
  }

  /** Whether anybody has such a device. */
  async hasDevice(deviceId: string): Promise<boolean> {
    return (await this.db.$count(devices, eq(devices.deviceId, deviceId))) > 0;
  }

  /** A row that the server has sent meanwhile stays, and isn't uploaded again. */
  async addOwn(device: typeof devices.$inferInsert) {
    await this.db.transaction(async (tx) => {
      if (!(await tx.$count(devices, eq(devices.id, device.id)))) await tx.insert(devices).values(device);
    });
  }

  updateVoipToken(id: string, voipToken: string, voipPlatform: string) {
    return this.update(id, 'Failed to update VoIP token:', { voipToken, voipPlatform, voipTokenUpdatedAt: clock.iso() });
  }

  updateDeviceStatus(id: string, status: string) {
    return this.update(id, 'Failed to update device status:', { status });
  }

  private async first(where: SQL | undefined): Promise<Device | undefined> {
    const [row] = await this.db.select().from(devices).where(where).limit(1);
    return row;
  }

  private newestFirst(userId: string) {
    return this.db.select().from(devices).where(eq(devices.userId, userId)).orderBy(desc(devices.lastSeenAt));
  }

  private update(id: string, text: string, patch: Partial<Device>): Promise<Device | undefined> {
    return readOr(undefined, text, async () => {
      const [row] = await this.db
        .update(devices)
        .set({ ...patch, updatedAt: clock.iso() })
        .where(eq(devices.id, id))
        .returning();
      return row;
    });
  }

  // From here on: offered, but not called yet.

  /** @public */
  getDeviceById(id: string): Promise<Device | undefined> {
    return readOr(undefined, 'Failed to get device by ID:', () => this.first(eq(devices.id, id)));
  }

  /** @public */
  getMostRecentlyActiveDevice(userId: string, exceptDeviceId?: string): Promise<Device | undefined> {
    return readOr(undefined, 'Failed to get most recently active device:', async () =>
      (await this.newestFirst(userId)).find(({ deviceId }) => deviceId !== exceptDeviceId),
    );
  }

  /** Now, unless another time is given; null clears it. @public */
  updateLastSeen(id: string, lastSeenAt: Moment | null = clock.now()) {
    return this.update(id, 'Failed to update last seen:', { lastSeenAt: timeOrNull(lastSeenAt) });
  }

  /** @public */
  clearVoipToken(id: string) {
    return this.update(id, 'Failed to clear VoIP token:', { voipToken: null, voipPlatform: null, voipTokenUpdatedAt: null });
  }
}
