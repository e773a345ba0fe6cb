import { appState } from '@/platform/app/app-state';
import { log } from '@/platform/basics/log';
import { nativeCalls } from '@/platform/calls/native-calls';
import { type IncomingCallInfo, readCall } from './call-records';

const UNSTOPPED = '[AndroidCallService] Failed to stop foreground service:';

type Handlers = {
  answered(call: IncomingCallInfo): unknown;
  /** ends once the caller has been told */
  declined(call: IncomingCallInfo): Promise<unknown>;
  rings(call: IncomingCallInfo): unknown;
  isAnswering(callId: string): boolean;
};

/** Android's side of a call while nobody looks at the app: a ringing screen of its own, and a notification that keeps the call alive. */
class AndroidCallService {
  private ringing: IncomingCallInfo | null = null;
  private activeCallId: string | null = null;

  start({ answered, declined, rings, isAnswering }: Handlers) {
    const read =
      (handle: (call: IncomingCallInfo) => unknown, complaint = '[AndroidCallService] Missing required call data fields') =>
      async (data: unknown) => {
        const call = readCall(data);
        if (call) return handle(call);
        log.error(complaint);
      };
    appState.onChange((state) => {
      if (!this.ringing) return;
      if (state === 'active') this.dismiss();
      // The phone's question for the microphone covers the app too.
      else if (!isAnswering(this.ringing.callId)) this.ring(this.ringing);
    });
    nativeCalls.foregroundService?.listen({
      answered: read(answered),
      declined: read(declined),
      opened: read(rings, '[AndroidCallService] Missing required fields for incoming call'),
    });
  }

  private run(complaint: string, step: Promise<void> | undefined) {
    void step?.catch((failure) => log.error(complaint, failure));
  }

  private ring = (call: IncomingCallInfo) =>
    this.run('[AndroidCallService] Failed to start foreground service:', nativeCalls.foregroundService?.start(call));
  private dismiss = () => this.run(UNSTOPPED, nativeCalls.foregroundService?.dismiss());
  private end = () => this.run(UNSTOPPED, nativeCalls.foregroundService?.stop());

  /** The app itself rings while somebody looks at it. */
  handleIncomingCall(call: IncomingCallInfo) {
    this.ringing = call;
    if (appState.current() === 'active') this.dismiss();
    else this.ring(call);
  }

  /** Somebody answers: from now on the phone may be locked, and they are heard all the same. */
  answering(callId: string) {
    this.activeCallId = callId;
    this.updateServiceState(callId, 'Call in progress');
  }

  /** It could not be answered yet. */
  ringOn(callId: string) {
    if (this.activeCallId !== callId) return;
    this.activeCallId = null;
    this.end();
    if (this.ringing && appState.current() !== 'active') this.ring(this.ringing);
  }

  enterCall(callId: string) {
    this.ringing = null;
    this.dismiss();
    this.answering(callId);
  }

  updateServiceState(callId: string, text: string) {
    if (this.activeCallId !== callId) return;
    this.run('[AndroidCallService] Failed to update service state:', nativeCalls.foregroundService?.updateState(text));
  }

  /**
   * Whoever gives up while one talks to somebody else leaves that call's notification in place. A call that nothing is known of may still
   * have brought the app over the lock screen.
   */
  stopForegroundService(callId: string) {
    if (this.activeCallId === callId) this.activeCallId = null;
    if (this.ringing?.callId === callId) this.ringing = null;
    if (this.activeCallId || this.ringing) return;
    this.end();
    this.run('[AndroidCallService] Failed to leave the lock screen:', nativeCalls.foregroundService?.leaveLockScreen());
  }
}

export const androidCallService = new AndroidCallService();
