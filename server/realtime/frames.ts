/*
 * Turns the text of a socket message into a checked five-part frame, and the parts back into text.
 * Reading gives undefined for whatever doesn't fit instead of throwing, so a bad message can
 * simply be passed over. Writing joins the parts by hand, so that a payload serialized once goes
 * unchanged into many frames.
 */
import { type Input, isRecord } from '../rest/input';

/** A message of the channel socket: [join_ref, ref, topic, event, payload]. */
export type Frame = { joinRef: string | null; ref: string | null; topic: string; event: string; payload: Input };

const isRef = (value: unknown): value is string | null => value === null || typeof value === 'string';

export function readFrame(text: string): Frame | undefined {
  let frame: unknown;
  try {
    frame = JSON.parse(text);
  } catch {
    return undefined;
  }
  if (!Array.isArray(frame) || frame.length !== 5) return undefined;
  const [joinRef, ref, topic, event, payload] = frame;
  if (!isRef(joinRef) || !isRef(ref) || typeof topic !== 'string' || typeof event !== 'string') return undefined;
  // Anything but a record becomes {}, so handlers can destructure the payload without checking it.
  return { joinRef, ref, topic, event, payload: isRecord(payload) ? payload : {} };
}

/** A payload that goes to many is turned into text once. */
export class Payload {
  private constructor(private readonly write: () => string) {}
  private made?: string;

  static of(value: object) {
    return new Payload(() => JSON.stringify(value));
  }
  /**
   * The text must already be valid JSON, since writeFrame inserts it as it is.
   */
  static written(text: string) {
    return new Payload(() => text);
  }

  get text() {
    this.made ??= this.write();
    return this.made;
  }
}

export const writeFrame = (joinRef: string | null, ref: string | null, topic: string, event: string, payload: Payload) =>
  `[${JSON.stringify(joinRef)},${JSON.stringify(ref)},${JSON.stringify(topic)},${JSON.stringify(event)},${payload.text}]`;
