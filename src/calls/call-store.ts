import { create } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import { clock } from '@/platform/basics/clock';
import type { CallCredentials, CallEvent, CallType, IncomingCall } from './call-records';

export type CallStatus = 'idle' | 'ringing' | 'active' | 'ended' | 'failed';

/** Starts afresh with each call. */
const NO_CALL = {
  activeCallId: null as string | null,
  activeRoomName: null as string | null,
  conversationId: null as string | null,
  callStatus: 'idle' as CallStatus,
  callStartTime: null as Date | null,
  callType: 'voice' as CallType,
  isInitiator: false,
  ringStartTime: null as number | null,
  livekitToken: null as string | null,
  livekitUrl: null as string | null,
  e2eeKey: null as string | null,
  callActionToken: null as string | null,
  disconnectReason: null as string | null,
  errorMessage: null as string | null,
  isMuted: false,
  isSpeakerOn: false,
  participants: new Set<string>() as ReadonlySet<string>,
  peerName: null as string | null,
  otherParticipantEnded: false,
  /** Answered in the phone's own interface; the server is still asked for what connects it. */
  nativeAnswerInProgress: false,
};

export type CallState = typeof NO_CALL & {
  incomingCall: IncomingCall | null;
  /** The phone asks for the microphone, maybe behind its lock, where nobody sees that. */
  asksForMicrophone: boolean;
};

const OVER = ['declined', 'cancelled', 'timeout', 'ended', 'failed'];

/**
 * What a call is in after an event. A call goes from ringing over active to its end and never back; what is told of another call than
 * the active one changes at most what rings.
 */
export function afterEvent(state: CallState, event: CallEvent, ownId?: string): Partial<CallState> {
  const { type, callId } = event;
  const rings = state.incomingCall?.callId === callId && OVER.includes(type) ? { incomingCall: null } : {};
  if (state.activeCallId !== callId || state.callStatus === 'ended' || state.callStatus === 'failed') return rings;
  switch (type) {
    case 'answered':
    case 'active':
      return state.callStatus === 'active' ? {} : { callStatus: 'active', callStartTime: state.callStartTime ?? new Date(clock.now()) };
    case 'participant_joined':
      return { participants: new Set([...state.participants, event.userId]) };
    case 'participant_left':
      return event.userId === ownId ? {} : { participants: new Set([...state.participants].filter((id) => id !== event.userId)) };
    default:
      return {
        ...rings,
        callStatus: type === 'failed' ? 'failed' : 'ended',
        disconnectReason: event.reason ?? type,
        errorMessage: event.error ?? null,
        otherParticipantEnded: type === 'ended' && event.endedBy !== ownId,
      };
  }
}

type ActiveCall = {
  callId: string;
  roomName: string;
  conversationId: string;
  callType?: CallType;
  isInitiator?: boolean;
  peerName?: string;
  /** of a call that has begun before */
  callStartTime?: Date | null;
  isMuted?: boolean;
};

/** Calls that are over for this device. A push that comes late, or an answer in the phone's own interface, brings none of them back. */
export const callsOver = new Set<string>();

/** At most one call in progress, and at most one that rings. */
export const useCallStore = create<CallState>()(() => ({ ...NO_CALL, incomingCall: null, asksForMicrophone: false }));

const { getState, setState } = useCallStore;

/** For how long the two sides of the active call have heard each other. It's kept for the case that this one is gone for a moment. */
export const talk = { seconds: 0 };

const secondsSince = (time: number | Date | null) => (time === null ? 0 : Math.floor((clock.now() - Number(time)) / 1000));

export const callActions = {
  /** The call with all that is needed to connect, at once: the screen that follows starts from it. */
  setActiveCall({ callId, roomName, ...call }: ActiveCall, credentials?: CallCredentials, callActionToken?: string) {
    const { incomingCall, activeCallId } = getState();
    // A repeated event leaves a running call as it is.
    const isNew = activeCallId !== callId;
    if (isNew) talk.seconds = secondsSince(call.callStartTime ?? null);
    const state = isNew && {
      ...NO_CALL,
      callStatus: 'ringing' as const,
      ringStartTime: clock.now(),
      nativeAnswerInProgress: !credentials,
    };
    setState({
      ...state,
      ...call,
      activeCallId: callId,
      activeRoomName: roomName,
      incomingCall: incomingCall?.callId === callId ? null : incomingCall,
      ...(credentials && {
        nativeAnswerInProgress: false,
        livekitToken: credentials.token,
        livekitUrl: credentials.url,
        e2eeKey: credentials.e2ee_key || null,
      }),
      ...(callActionToken && { callActionToken }),
    });
  },
  /** Keeps `incomingCall`. */
  clearActiveCall: () => setState(NO_CALL),
  setIncomingCall: (incomingCall: IncomingCall) => setState({ incomingCall }),
  clearIncomingCall(callId: string) {
    if (getState().incomingCall?.callId === callId) setState({ incomingCall: null });
  },
  receive: (event: CallEvent, ownId?: string) => setState((state) => afterEvent(state, event, ownId)),
  setAsking: (asksForMicrophone: boolean) => setState({ asksForMicrophone }),
  setMuted: (isMuted: boolean) => setState({ isMuted }),
  setSpeaker: (isSpeakerOn: boolean) => setState({ isSpeakerOn }),
  setCallError: (callId: string, error: string) => callActions.receive({ type: 'failed', callId, error }),
};

/** @public */
export const useActiveCall = () =>
  useCallStore(
    useShallow(({ activeCallId: callId, activeRoomName: roomName, conversationId, callType, isInitiator }) => ({
      callId,
      roomName,
      conversationId,
      callType,
      isInitiator,
    })),
  );
/** @public */
export const useCallStatus = () => useCallStore((state) => state.callStatus);
export const useIncomingCall = () => useCallStore((state) => state.incomingCall);
export const useCallError = () => useCallStore((state) => state.errorMessage);
export const useAsksForMicrophone = () => useCallStore((state) => state.asksForMicrophone);
export const useIsInitiator = () => useCallStore((state) => state.isInitiator);
/** @public */
export const useCallType = () => useCallStore((state) => state.callType);
/** Whole seconds, as of this rendering. @public */
export const useRingDuration = () => secondsSince(useCallStore((state) => state.ringStartTime));
export const useCallDuration = () => secondsSince(useCallStore((state) => state.callStartTime));
