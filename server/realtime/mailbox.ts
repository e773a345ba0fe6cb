/*
 * Stores events for single devices as numbered rows, pushes them at once to a device that is
 * connected, and replays the remaining rows when it joins again. Storing comes before pushing. A
 * trail for each open channel estimates what the device has had time to store, and rows are
 * deleted on that estimate alone, now and then while sending and once more on closing.
 */
import { now } from '../accounts/sessions';
import type { Store } from '../store/store';
import type { Channel } from './channel';
import type { Connections } from './connections';
import { Payload } from './frames';
import { Trail } from './trail';

type DeviceEvent = { number: number; event: string; payload: string };
export type Letter = { userId: string; deviceId: string; event: string; payload: object };

const TIDY_EVERY = 100;
/** Keys that didn't arrive are asked for again, and a repeated one only makes work. */
const MARGIN_MS = 10_000;

export const presenceTopic = (userId: string) => `user_presence:${userId}`;

/** Hands events to single devices on their person's presence topic: in order, and kept while the device is away. */
export class Mailbox {
  private readonly trails = new WeakMap<Channel, Trail>();

  constructor(
    private readonly store: Store,
    private readonly connections: Connections,
  ) {}

  send(letters: Letter[]) {
    const numbers = this.store.atomically(() => letters.map((letter) => this.keep(letter)));
    letters.forEach(({ userId, deviceId, event, payload }, i) => {
      const number = numbers[i];
      if (number === undefined) return;
      for (const channel of this.connections.channels(userId, presenceTopic(userId)))
        if (channel.caller.deviceId === deviceId) this.hand(channel, event, Payload.of(payload), number);
    });
  }

  /** Gives nothing for a device on which the person never signed in. */
  private keep({ userId, deviceId, event, payload }: Letter) {
    // Without a matching row in device_positions the SELECT is empty, nothing is inserted and no
    // number comes back; send then skips that letter.
    const row = this.store.get<{ number: number }>(
      `INSERT INTO device_events (user_id, device_id, event, payload, created_at)
       SELECT user_id, device_id, ?, ?, ? FROM device_positions WHERE user_id = ? AND device_id = ? RETURNING number`,
      event,
      JSON.stringify(payload),
      now(),
      userId,
      deviceId,
    );
    return row?.number;
  }

  private hand(channel: Channel, event: string, payload: Payload, number: number) {
    channel.push(event, payload);
    const trail = this.trails.get(channel);
    trail?.add(number);
    // Counts what is still in the trail, not all that was sent. If tidying at 100 removes 60
    // entries, the next tidying comes 60 events later.
    if (trail && trail.length % TIDY_EVERY === 0) this.drop(channel, trail);
  }

  /**
   * With 5, 6 and 7 sent and 6 still in doubt, rows up to 5 go. With nothing in doubt the trail
   * returns the largest safe integer, and the device's rows all go.
   */
  private drop({ caller }: Channel, trail: Trail) {
    this.store.run(
      'DELETE FROM device_events WHERE user_id = ? AND device_id = ? AND number <= ?',
      caller.userId,
      caller.deviceId,
      trail.storedUpTo(Number.MAX_SAFE_INTEGER),
    );
  }

  /** The device is here: it gets what has gathered. */
  open(channel: Channel) {
    // Has to be set before the backlog goes out: hand records into it, and close would take an
    // empty trail to mean that everything was stored.
    this.trails.set(channel, new Trail(MARGIN_MS));
    const { userId, deviceId } = channel.caller;
    const waiting = this.store.all<DeviceEvent>(
      'SELECT number, event, payload FROM device_events WHERE user_id = ? AND device_id = ? ORDER BY number',
      userId,
      deviceId,
    );
    for (const { number, event, payload } of waiting) this.hand(channel, event, Payload.written(payload), number);
  }

  close(channel: Channel) {
    const trail = this.trails.get(channel);
    if (trail) this.drop(channel, trail);
  }
}
