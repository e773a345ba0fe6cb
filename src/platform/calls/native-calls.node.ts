import type { CallForegroundService, NativeCalls, PhoneCall, SystemCallEvents, SystemCalls, VoipPushes } from './native-calls.types';

export const nativeCalls: NativeCalls = { ringInApp: true };

type Handlers = Record<string, (...details: never[]) => unknown>;

/** What happened before anybody listened waits for the first who does. */
class Events {
  private handlers: Handlers = {};
  private earlier: [name: string, details: unknown[]][] = [];
  private readonly results: unknown[] = [];

  listen = (handlers: object) => {
    Object.assign(this.handlers, handlers);
    const { earlier } = this;
    this.earlier = [];
    for (const [name, details] of earlier) this.tell(name, ...details);
    return () => {
      for (const name of Object.keys(handlers)) delete this.handlers[name];
    };
  };

  tell(name: string, ...details: unknown[]) {
    const handle = this.handlers[name];
    if (handle) this.results.push(handle(...(details as never[])));
    else this.earlier.push([name, details]);
  }

  async settle() {
    while (this.results.length) await Promise.all(this.results.splice(0));
  }
}

/** A phone for tests: whatever its owner and its system do can be told in any order, also before the app listens. */
export class TestPhone {
  private readonly events = new Events();
  /** the calls that the phone itself shows now, ringing or not */
  readonly shown = new Set<string>();
  /** a call has brought the app to the front, for whoever holds the phone */
  isOverLockScreen = false;

  private readonly system: SystemCalls = {
    handsOverSound: false,
    setup: async () => {},
    displayIncomingCall: ({ callId }) => void this.shown.add(callId),
    startCall: ({ callId }) => void this.shown.add(callId),
    reportConnected() {},
    endCall: (callId) => {
      this.shown.delete(callId);
      // Systems tell an app of its own doing too.
      this.events.tell('ended', callId);
    },
    setMuted() {},
    listen: (events: SystemCallEvents) => this.events.listen(events),
  };
  private readonly voipPushes: VoipPushes = { listen: (events) => this.events.listen(events), handled() {} };
  private readonly foregroundService: CallForegroundService = {
    start: async ({ callId }) => void this.shown.add(callId),
    dismiss: async () => this.shown.clear(),
    stop: async () => this.shown.clear(),
    updateState: async () => {},
    leaveLockScreen: async () => {
      this.isOverLockScreen = false;
    },
    listen: (events) => this.events.listen(events),
  };

  constructor(private readonly kind: 'ios' | 'android') {
    const { system, voipPushes, foregroundService } = this;
    if (kind === 'ios') Object.assign(nativeCalls, { system, voipPushes, foregroundService: undefined, ringInApp: false });
    else Object.assign(nativeCalls, { system: undefined, voipPushes: undefined, foregroundService, ringInApp: true });
  }

  /** The phone shows the call before the app learns of it. */
  push(call: PhoneCall) {
    this.shown.add(call.callId);
    this.isOverLockScreen = this.kind === 'android';
    this.events.tell(this.kind === 'ios' ? 'push' : 'opened', call);
  }

  answer(call: PhoneCall) {
    this.isOverLockScreen = this.kind === 'android';
    this.events.tell('answered', this.kind === 'ios' ? call.callId : call);
  }

  decline(call: PhoneCall) {
    this.shown.delete(call.callId);
    if (this.kind === 'ios') this.events.tell('ended', call.callId);
    else this.events.tell('declined', call);
  }

  settle = () => this.events.settle();
}
