import { nativeCalls } from '@/platform/calls/native-calls';
import { androidCallService } from './android-call-service';
import { callKeepService } from './call-keep-service';
import type { IncomingCallInfo } from './call-records';

/** What the app tells the phone of its calls, whichever phone it is. */
export const phoneCalls = {
  ring(call: IncomingCallInfo) {
    if (nativeCalls.ringInApp) androidCallService.handleIncomingCall(call);
    else callKeepService.displayIncomingCall(call);
  },
  answering: (callId: string) => androidCallService.answering(callId),
  ringOn: (callId: string) => androidCallService.ringOn(callId),
  enter: (callId: string) => androidCallService.enterCall(callId),
  start: (call: IncomingCallInfo) => callKeepService.startOutgoingCall(call),
  connected(callId: string) {
    callKeepService.reportCallConnected(callId);
    androidCallService.updateServiceState(callId, 'Active Call');
  },
  muted: (callId: string, isMuted: boolean) => callKeepService.setMuted(callId, isMuted),
  /** The call is over: nothing of it rings or shows any more. */
  end(callId: string) {
    callKeepService.endCall(callId);
    androidCallService.stopForegroundService(callId);
  },
};
