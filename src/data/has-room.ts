import { isOutOfRoom } from '@/platform/disk/no-room';
import type { PowerSyncInstance } from './database';

/** Whether the database has room for what arrives. Almost full it would still take a line, but no message. */
export async function hasRoom({ powerSync }: PowerSyncInstance): Promise<boolean> {
  try {
    await powerSync.writeTransaction(async (tx) => {
      await tx.execute("INSERT INTO missing_messages (id, kind, refused_by) VALUES ('room', 'key', hex(zeroblob(100000)))");
      await tx.execute("DELETE FROM missing_messages WHERE id = 'room'");
    });
    return true;
  } catch (failure) {
    return !isOutOfRoom(failure);
  }
}
