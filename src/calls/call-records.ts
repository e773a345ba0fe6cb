import type { PhoneCall } from '@/platform/calls/native-calls.types';

export type CallType = 'voice' | 'video';

/** Who loses the connection, or loads the page anew, is reported as gone, and waited for. Whoever hangs up is told of by the server at once. */
export const BACK_WITHIN_MS = 35_000;

/** A ringing call, as the app shows it. */
export type IncomingCall = {
  callId: string;
  conversationId: string;
  callerId?: string;
  /** the caller's name, as the server says */
  initiatedBy: string;
  roomName: string;
  callActionToken?: string;
};

/** The caller, as the phone's own call interface is told. */
export type IncomingCallInfo = PhoneCall;

export const givenText = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

/** Who calls, from the channel, a push or the phone's own side. Nothing can be done with a call that names no call, conversation or room. */
export function readCall(data: unknown): IncomingCallInfo | undefined {
  const told = (data ?? {}) as Record<string, unknown>;
  const [callId, conversationId, roomName] = [told.callId, told.conversationId, told.roomName].map(givenText);
  if (!callId || !conversationId || !roomName) return;
  return {
    callId,
    callerId: givenText(told.callerId) ?? '',
    callerName: givenText(told.callerName) ?? 'Unknown Caller',
    conversationId,
    roomName,
    hasVideo: told.callType === 'video' || told.hasVideo === true,
    callActionToken: givenText(told.callActionToken),
  };
}

/** What the server answers to who starts, answers or joins a call. */
export type CallCredentials = {
  call_id: string;
  room_name: string;
  token: string;
  url: string;
  e2ee_key?: string;
  call_action_token?: string;
};

/** What the server tells of calls, and what the room and the phone add to it. Each event names the call that it speaks of. */
export type CallEvent = { callId: string } & (
  | { type: 'answered' | 'active' }
  | { type: 'declined' | 'cancelled' | 'timeout' | 'ended' | 'failed'; reason?: string; error?: string; endedBy?: string }
  | { type: 'participant_joined' | 'participant_left'; userId: string }
);
