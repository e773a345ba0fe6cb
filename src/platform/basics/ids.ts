import { v4, v7 } from 'uuid';
import { clock } from './clock';

let last = { msecs: 0, seq: 0 };

/** A time-ordered id (UUID version 7) for messages and for rows that the client makes. Those of one moment keep their order too. */
export function newId(msecs = clock.now()) {
  last = { msecs, seq: msecs === last.msecs ? last.seq + 1 : Math.floor(Math.random() * 2 ** 31) };
  return v7(last);
}

/** When a time-ordered id was made, by the clock of the device that made it. */
export function madeAt(id: string): number | undefined {
  const [, high, low] = /^([\da-f]{8})-([\da-f]{4})-7/i.exec(id) ?? [];
  return high && low ? Number.parseInt(high + low, 16) : undefined;
}

/** Every time-ordered id that is made from this moment on is greater. */
export function idsFrom(msecs: number): string {
  const time = Math.max(0, Math.floor(msecs)).toString(16).padStart(12, '0');
  return `${time.slice(0, 8)}-${time.slice(8)}-7000-8000-000000000000`;
}

/** A random id (UUID version 4) for rows whose order must tell nothing. */
export const simpleUuid = () => v4();

/** What somebody else can give as an id: one with other signs could pass for something else in an address, a key or a list. */
export const isId = (value: unknown): value is string => typeof value === 'string' && /^[\w:-]{1,128}$/.test(value);
