import { isRecord } from '@/platform/basics/is-record';
import { RequestError } from './api-client';

/** Statuses that say "not now" or "not with this token", and nothing about the matter itself. */
const NOT_NOW = [401, 408, 425, 429];

/** Whether a request failed without an answer to what it asked: it may well succeed later. */
export function isUnanswered(failure: unknown): boolean {
  if (!(failure instanceof RequestError)) return failure instanceof Error && failure.cause !== undefined && isUnanswered(failure.cause);
  const { status = 0, data } = failure.response ?? {};
  // The server gives a reason. What refuses without one stands in between.
  return !isRecord(data) || status < 400 || status >= 500 || NOT_NOW.includes(status);
}
