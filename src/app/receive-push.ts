import { receiveCallPush } from '@/calls/call-events';
import type { PushData } from '@/platform/push-messages.types';

/** The one place where pushes arrive. Each says by its type whose it is. */
export async function receivePush(data: PushData) {
  await receiveCallPush(data);
}
