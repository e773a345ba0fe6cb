/*
 * Sends the call requests to the server in two ways. Most go through `apiClient` and `told`, which
 * unwraps the body and puts a status on each failure, with a readable text where one is listed.
 * The public ones go through `byActionToken` and plain `fetch`, which doesn't reject on an error
 * status, so their callers check `ok` and throw themselves.
 */
import { apiClient, type RequestError } from '@/api/requests/api-client';
import { log } from '@/platform/basics/log';
import { apiUrl } from '@/platform/basics/settings';
import type { CallCredentials, CallType } from './call-records';

export type CallError = Error & { status?: number };

/** An answer that people can be told, with its status for who must decide by it. */
const failed = (message: string, status: number): CallError => Object.assign(new Error(message), { status });

async function told<Body>(request: Promise<{ data: Body }>, texts: Record<number, string> = {}): Promise<Body> {
  try {
    return (await request).data;
  } catch (failure) {
    // Without a response, as when the line is down, the status is 0. No text is listed for 0, so
    // the original error goes on.
    const status = (failure as RequestError).response?.status ?? 0;
    // For `answerCall`, a 409 becomes a new error saying "Call is not in ringing state"; a 500 has
    // no text, so the original error keeps its message and only gains the status.
    throw texts[status] ? failed(texts[status], status) : Object.assign(failure as Error, { status });
  }
}

const calls = (path: string) => `${apiUrl()}/calls/${path}`;
/**
 * Encoding keeps an id within its own part of the path: "a/b" becomes "a%2Fb/answer".
 */
const one = (callId: string, action: string) => calls(`${encodeURIComponent(callId)}/${action}`);
const NOT_FOUND = { 404: 'Call not found' };

export const initiateCall = (conversationId: string, callType: CallType = 'voice') =>
  told<CallCredentials>(apiClient.post(calls('initiate'), { conversation_id: conversationId, call_type: callType }));

export const answerCall = (callId: string) =>
  told<CallCredentials>(apiClient.post(one(callId, 'answer')), {
    ...NOT_FOUND,
    409: 'Call is not in ringing state',
    403: 'Not authorized to answer this call',
  });

export const declineCall = (callId: string, reason = 'declined') =>
  told(apiClient.post(one(callId, 'decline'), { reason }), {
    ...NOT_FOUND,
    409: 'Call is not in ringing state',
    403: 'Not authorized to decline this call',
  });

export const getCallToken = (callId: string) =>
  told<CallCredentials>(apiClient.get(one(callId, 'token')), {
    ...NOT_FOUND,
    409: 'Call is not active yet',
    403: 'Not authorized to access this call',
  });

export const joinCall = (callId: string) => told<CallCredentials>(apiClient.post(one(callId, 'join')));

/**
 * Drops the server's answer and resolves to nothing; a failure still rejects.
 */
export const endCall = async (callId: string) => void (await told(apiClient.post(one(callId, 'end'))));

export const notifyJoined = (callId: string) =>
  told(apiClient.post(one(callId, 'joined')), {
    ...NOT_FOUND,
    403: 'Not a participant in this call',
    409: 'Call is not in valid state',
  });

export type OwnCall = {
  call_id: string;
  conversation_id: string;
  call_type: CallType;
  started_by: string;
  room_name: string;
  peer_name?: string;
  /** since it was answered; null while it rings */
  active_seconds: number | null;
};

export type CallHistory = { calls: Record<string, unknown>[]; total: number };

export const getCallHistory = (conversationId: string, limit = 20, offset = 0) =>
  told<CallHistory>(apiClient.get(`${apiUrl()}/conversations/${encodeURIComponent(conversationId)}/calls`, { params: { limit, offset } }));

/** The call that this device is in, also after the app was started anew; null when there is none. */
export async function getActiveCall(): Promise<OwnCall | null> {
  try {
    return await told<OwnCall>(apiClient.get(calls('active')));
  } catch (failure) {
    // `told` has put the status on the error. Only a 404 means that there is no call; other
    // failures are thrown, so that a broken line isn't mistaken for being in none.
    if ((failure as CallError).status === 404) return null;
    throw failure;
  }
}

/** For the phone's own call screen, which may act before anybody is signed in: the call's own token says whose call it is. */
async function byActionToken(callId: string, action: string, callActionToken: string | undefined, reason?: string) {
  // The reason decides the kind of request: left out, it is a GET without a body; given, even as
  // an empty text, it is a POST that carries it as JSON.
  const response = await fetch(`${apiUrl()}/public/calls/${encodeURIComponent(callId)}/${action}`, {
    method: reason === undefined ? 'GET' : 'POST',
    headers: {
      ...(reason !== undefined && { 'Content-Type': 'application/json' }),
      ...(callActionToken && { 'X-Call-Action-Token': callActionToken }),
    },
    body: reason === undefined ? undefined : JSON.stringify({ reason }),
  });
  // A refusal is read as text, since it needn't be JSON, and callers put it into their error
  // message.
  return { response, body: response.ok ? await response.json() : await response.text() };
}

type Refusal = { text: string; complaint: string };

async function leavePublic(callId: string, action: 'decline' | 'end', { text, complaint }: Refusal, reason: string, token?: string) {
  try {
    const { response, body } = await byActionToken(callId, action, token, reason);
    if (response.ok) return body;
    // Thrown inside the `try`, so that a refusal is logged and passed on just like a broken
    // connection. A 409 with the body "over" reads "Decline failed: 409 - over".
    throw failed(`${text} ${response.status} - ${body}`, response.status);
  } catch (failure) {
    log.error(complaint, failure);
    throw failure;
  }
}

export const declineCallPublic = (callId: string, reason = 'declined', callActionToken?: string) =>
  leavePublic(callId, 'decline', { text: 'Decline failed:', complaint: '[declineCallPublic] Error:' }, reason, callActionToken);
/** @public */
export const endCallPublic = (callId: string, reason = 'ended', callActionToken?: string) =>
  leavePublic(callId, 'end', { text: 'End call failed:', complaint: '[endCallPublic] Error:' }, reason, callActionToken);

export async function getCallTokenPublic(callId: string, callActionToken?: string): Promise<CallCredentials> {
  // No reason is passed, which makes this a GET.
  const { response, body } = await byActionToken(callId, 'token', callActionToken);
  if (!response.ok) throw failed(`Public token failed: ${response.status} - ${body}`, response.status);
  return body;
}
