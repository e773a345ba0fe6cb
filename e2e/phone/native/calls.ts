import type { Host } from './host';

export type Call = { callId: string; conversationId?: string };
/** What somebody presses in the phone's own ringing screen. Android also opens the app with the call that still rings. */
export type Choice = 'Answer' | 'Decline' | 'Open';
type Given = { host: Host; emit: (name: string, data?: unknown) => void; tell: (module: string, event: string, data: object) => void };

/** The phone's own side of calls: what rings outside the app, what somebody does with it there, and what keeps a call alive. */
export function createCalls({ host, emit, tell }: Given) {
  const shown = host.memory('calls') as Map<string, Call | undefined>;
  const rings = () => shown.get('rings');
  const ring = (call: Call) => {
    shown.set('rings', call);
    host.note(`rings ${call.callId}`);
  };
  const quiet = () => void shown.delete('rings');
  /** An iPhone names its calls by their id alone. */
  const action = (choice: Choice, { callId }: Call) =>
    [`RNCallKeepPerform${choice === 'Answer' ? 'Answer' : 'End'}CallAction`, { callUUID: callId }] as const;

  const pending = new Map<string, string>();
  let state: string | undefined;
  let isKept = false;
  /** Whether who doesn't know how to unlock the phone sees the app. */
  let isOverLock = false;
  /** Android gives the microphone to no service that begins while nobody looks. */
  const keep = () => {
    if (!state || isKept || !host.isShown()) return;
    isKept = true;
    host.startTask('CallTask', {});
  };

  const choose = (choice: Choice) => {
    const call = rings();
    if (!call) throw new Error('Nothing rings.');
    if (host.os === 'ios') return emit(...action(choice, call));
    if (choice !== 'Open') quiet();
    if (choice === 'Decline') return void host.startTask('CallDeclined', call);
    isOverLock = true;
    const [kept, event] = choice === 'Open' ? ['IncomingCall', 'IncomingCallFromLockScreen'] : ['CallData', 'CallAnswered'];
    pending.set(kept, JSON.stringify(call));
    tell('CallForegroundService', event, call);
  };

  const { chosen } = host.start;
  return {
    rings,
    ring,
    choose,
    shown: keep,
    isOverLock: () => isOverLock,
    /** Android takes the microphone away from an app that nobody looks at, unless its notification says that a call is under way. */
    mayRecord: () => host.os === 'ios' || isKept || host.isShown(),
    expo: {
      CallForegroundService: {
        start: async (call: Call) => ring(call),
        async updateState(text: string) {
          state = text;
          keep();
        },
        async stop() {
          quiet();
          state = undefined;
          isKept = false;
        },
        async leaveLockScreen() {
          isOverLock = false;
        },
      },
      CallDataModule: {
        getPendingCallData: async () => pending.get('CallData') ?? null,
        clearPendingCallData: async () => void pending.delete('CallData'),
        getPendingIncomingCall: async () => pending.get('IncomingCall') ?? null,
        clearPendingIncomingCall: async () => void pending.delete('IncomingCall'),
        dismissCallNotificationFromJS: async () => quiet(),
      },
    },
    /** An iPhone's packages for calls. What happened before the scripts ran waits in them. */
    react: {
      RNCallKeep: {
        async getInitialEvents() {
          const call = chosen && rings();
          if (!call) return [];
          const [name, data] = action(chosen, call);
          return [{ name, data }];
        },
        clearInitialEvents: async () => host.note('earlier presses taken'),
        setAvailable() {},
        startCall() {},
        endCall(callId: string) {
          if (rings()?.callId === callId) quiet();
          emit(...action('Decline', { callId }));
        },
        displayIncomingCall: (callId: string) => ring({ callId }),
        reportConnectedOutgoingCallWithUUID() {},
        setMutedCall() {},
      },
      RNVoipPushNotificationManager: {
        addListener(name: string) {
          if (name === 'RNVoipPushRemoteNotificationsRegisteredEvent' && host.start.hasPushes) emit(name, host.pushToken);
          const call = chosen && rings();
          if (name === 'RNVoipPushDidLoadWithEvents' && call?.conversationId)
            emit(name, [{ name: 'RNVoipPushRemoteNotificationReceivedEvent', data: call }]);
        },
        registerVoipToken() {},
        onVoipNotificationCompleted() {},
      },
    },
  };
}
