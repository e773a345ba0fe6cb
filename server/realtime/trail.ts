/** how long a client may take for one message, on a slow phone */
const PER_MESSAGE_MS = 20;

/**
 * What one device was sent lately, in order. Clients confirm nothing, and a page can close before it has stored what arrived.
 * So a device is given time; whatever it may not have stored when it leaves is sent again when it is back. Clients know repetitions.
 */
export class Trail {
  private sent: { number: number; storedAt: number }[] = [];
  private busyUntil = 0;

  /** The margin is for a connection that is dead without anybody having noticed, and for a device that is busy with other things first. */
  constructor(private readonly marginMs: number) {}

  add(number: number) {
    this.busyUntil = Math.max(this.busyUntil, Date.now()) + PER_MESSAGE_MS;
    this.sent.push({ number, storedAt: this.busyUntil + this.marginMs });
  }

  /** ms until the device should be done with what it has */
  get busyFor() {
    return Math.max(0, this.busyUntil - Date.now());
  }

  /** Up to which number everything can be taken for stored; `newest` is where the log stands. */
  storedUpTo(newest: number) {
    const now = Date.now();
    const open = this.sent.findIndex((step) => step.storedAt > now);
    this.sent = open < 0 ? [] : this.sent.slice(open);
    return this.sent[0] ? this.sent[0].number - 1 : newest;
  }

  get length() {
    return this.sent.length;
  }
}
