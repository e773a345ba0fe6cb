/*
 * Connects the app's calls to the phone's own call interface, and keeps by call id who is calling.
 * Call data comes in through the display, start and store methods and lands in one map; what
 * people press on the system's screen comes back through the listeners registered at setup and is
 * looked up there. An answer that arrives before its data waits in a second map until the data
 * comes, the call ends or time runs out. Displaying and starting calls need a finished setup, and
 * later reports pass only for ids that the first map holds.
 */
import { wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { singleFlight } from '@/platform/basics/single-flight';
import { nativeCalls } from '@/platform/calls/native-calls';
import { alerts } from '@/platform/system/alerts';
import type { IncomingCallInfo } from './call-records';
import { callsOver } from './call-store';

/** Somebody can answer before the app has learned who calls. */
const DATA_WITHIN_MS = 29_500;
const SOUND_WITHIN_MS = 5000;

type Handlers = {
  answered(call: IncomingCallInfo): unknown;
  ended(callId: string): unknown;
  muted(callId: string, isMuted: boolean): unknown;
};

/** The calls that the system's own interface shows. It names them by their id alone; who calls is kept here. */
class CallKeepService {
  private isSetup = false;
  private readonly activeCalls = new Map<string, IncomingCallInfo>();
  /**
   * Answers that wait for their data, by call id. Calling an entry with a call lets the answer go
   * on; calling it with nothing gives the answer up.
   */
  private readonly awaited = new Map<string, (call?: IncomingCallInfo) => void>();
  private hasSound = false;
  private readonly soundWaits = new Set<() => void>();

  /** A setup that failed is tried again by the next call. */
  setup = singleFlight(async (handlers: Handlers) => {
    const { system } = nativeCalls;
    if (!system || this.isSetup) return;
    try {
      await system.setup();
      this.isSetup = true;
      system.listen({
        answered: (callId) => this.answered(callId, handlers),
        ended: (callId) => {
          // Releases an answer that still waits for its data, which would otherwise hold out for
          // up to 29.5 seconds for a call that has ended.
          this.awaited.get(callId)?.();
          return handlers.ended(callId);
        },
        muted: handlers.muted,
        audio: (isOurs) => {
          this.hasSound = isOurs;
          if (isOurs) for (const go of this.soundWaits) go();
        },
      });
    } catch (failure) {
      log.error('CallKeepService: Setup failed with error:', failure);
    }
  });

  private async answered(callId: string, { answered }: Handlers) {
    // Stored data is used at once. Without it, an id in `callsOver` is given up immediately, and
    // any other waits for `storeIncomingCallData`.
    const call = this.activeCalls.get(callId) ?? (callsOver.has(callId) ? undefined : await this.dataOf(callId));
    if (call) return answered(call);
    log.error('[CallKeepService] Aborting answer - no way to retrieve call metadata');
    // Goes to the system directly, because `endCall` below does nothing for an id without stored
    // data.
    this.guard('CallKeepService: Error ending call:', () => nativeCalls.system?.endCall(callId));
  }

  private dataOf(callId: string) {
    return new Promise<IncomingCallInfo | undefined>((done) => {
      const timer = setTimeout(() => {
        alerts.show('Call Error', 'Failed to retrieve call information. Please try again.');
        done(undefined);
      }, DATA_WITHIN_MS);
      this.awaited.set(callId, (call) => {
        clearTimeout(timer);
        done(call);
      });
    }).finally(() => this.awaited.delete(callId));
  }

  private guard(complaint: string, step: () => void) {
    try {
      step();
    } catch (failure) {
      log.error(complaint, failure);
    }
  }

  /** For a call that the system shows already. */
  storeIncomingCallData(call: IncomingCallInfo) {
    this.activeCalls.set(call.callId, call);
    this.awaited.get(call.callId)?.(call);
  }

  displayIncomingCall(call: IncomingCallInfo) {
    if (!nativeCalls.system) return;
    if (!this.isSetup) return log.warn('CallKeepService: Cannot display incoming call - service not setup');
    if (this.activeCalls.has(call.callId)) return;
    // Stored before the system shows the call, so that somebody who answers at once is found in
    // the map.
    this.storeIncomingCallData(call);
    this.guard('CallKeepService: Error displaying incoming call:', () => nativeCalls.system?.displayIncomingCall(call));
  }

  startOutgoingCall(call: IncomingCallInfo) {
    if (!nativeCalls.system) return;
    if (!this.isSetup) return log.warn('CallKeepService: Cannot start outgoing call - service not setup');
    this.activeCalls.set(call.callId, call);
    this.guard('CallKeepService: Error starting outgoing call:', () => nativeCalls.system?.startCall(call));
  }

  reportCallConnected(callId: string) {
    if (this.activeCalls.has(callId))
      this.guard('CallKeepService: Error reporting call connected:', () => nativeCalls.system?.reportConnected(callId));
  }

  setMuted(callId: string, isMuted: boolean) {
    if (this.activeCalls.has(callId))
      this.guard('CallKeepService: Error muting call:', () => nativeCalls.system?.setMuted(callId, isMuted));
  }

  endCall(callId: string) {
    // `delete` tells whether the id was known, so ending the same call twice reaches the system
    // once.
    if (this.activeCalls.delete(callId)) this.guard('CallKeepService: Error ending call:', () => nativeCalls.system?.endCall(callId));
  }

  /** When the microphone may be opened. A system that never says so must not keep somebody silent. */
  async microphoneReady(callId: string) {
    if (this.hasSound || !nativeCalls.system?.handsOverSound || !this.activeCalls.has(callId)) return;
    // The promise below runs its function at once, so `go` is the real resolver before it joins
    // the set.
    let go = () => {};
    const handedOver = new Promise<void>((done) => {
      go = done;
    });
    this.soundWaits.add(go);
    // Running out of time resolves too: after 5 seconds the caller goes on just as if the sound
    // had been handed over.
    await Promise.race([handedOver, wait(SOUND_WITHIN_MS)]);
    this.soundWaits.delete(go);
  }
}

export const callKeepService = new CallKeepService();
