import { followPhone } from '@/calls/follow-phone';
import { log } from '@/platform/basics/log';
import { pushMessages } from '@/platform/system/push-messages';
import { receivePush } from './receive-push';

/** It may fail; the app opens all the same. */
async function begin(what: string, work: () => unknown) {
  try {
    await work();
  } catch (failure) {
    log.error(`${what} don't work:`, failure);
  }
}

/** Before the first screen, for what has happened already. */
export function listenEarly() {
  void begin('Calls', followPhone);
  void begin('Pushes', () => pushMessages.listen(receivePush));
}
