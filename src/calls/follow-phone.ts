import { once } from '@/platform/basics/once';
import { androidCallService } from './android-call-service';
import { callKeepService } from './call-keep-service';
import { callActions, useCallStore } from './call-store';
import { answerFromPhone, endFromPhone, isAnswering, ring, ringForPush } from './incoming-calls';
import { voipPushService } from './voip-push-service';

/**
 * Begins with the app's first code, long before its first screen: somebody may have answered or declined already, and it is told now. Each
 * event names its call, so that their order doesn't matter.
 */
export const followPhone = once(() => {
  voipPushService.initialize(ringForPush);
  androidCallService.start({
    answered: answerFromPhone,
    declined: ({ callId, callActionToken }) => endFromPhone(callId, callActionToken),
    rings: ring,
    isAnswering,
  });
  return callKeepService.setup({
    answered: answerFromPhone,
    ended: (callId) => endFromPhone(callId),
    muted(callId, isMuted) {
      if (useCallStore.getState().activeCallId === callId) callActions.setMuted(isMuted);
    },
  });
});
