/*
 * Translates the HTTP requests about calls into calls to Calls, and its answers into the fields
 * that clients read. There are two ways in: routes for signed-in people, who are known by their
 * session, and public ones, where the call's own action token names the person. Both end in the
 * same helpers, so they give the same credentials and leave a call in the same way.
 */
import type { Membership } from '../conversations/membership';
import { type CallerRequest, publicRoute, type Route, route } from '../rest/http';
import { optionalText, requiredText, wholeNumber } from '../rest/input';
import { notFound, Refusal } from '../rest/refusal';
import type { Store } from '../store/store';
import type { Call, Calls } from './calls';
import { type CallServer, issueSeat } from './seats';

const LONGEST_PAGE = 100;

export function callRoutes(store: Store, membership: Membership, calls: Calls, server: CallServer): Route[] {
  // What a device needs to enter the room, which bears the id of the call. Without a configured
  // address, the client is sent to the host that it asked.
  const credentials = ({ id, key, guests }: Call, userId: string, host: string) => ({
    call_id: id,
    room_name: id,
    token: issueSeat({ identity: userId, name: calls.nameOf(userId), room: id }, server),
    url: server.url ?? `ws://${host}`,
    e2ee_key: key,
    call_action_token: guests.get(userId)?.actionToken,
  });

  const tokenFor = (id: string, userId: string, host: string) => {
    const { call, guest } = calls.find(id, userId);
    // Somebody who is still being rung gets no seat by this way; they have to answer first.
    if (guest.state !== 'in') throw new Refusal(409, 'Call is not active yet');
    calls.isReturning(call, userId, guest);
    return credentials(call, userId, host);
  };

  // Takes the id out of the path for the routes about one call.
  const own = (answer: (id: string, request: CallerRequest) => unknown) => (request: CallerRequest) =>
    answer(request.params.id as string, request);
  // Declining and ending differ only in the reason recorded when the client gives none.
  const leave = (fallback: string) =>
    own((id, { caller, body }) => {
      calls.leave(id, caller.userId, optionalText(body, 'reason') ?? fallback);
      return { success: true };
    });

  /** For a phone's own call screen: the token says whose call it is, and nobody need be signed in. */
  const byToken = (
    method: 'GET' | 'POST',
    path: string,
    answer: (id: string, userId: string, request: Parameters<Route['answer']>[0]) => unknown,
  ) =>
    publicRoute(method, `/api/public/calls/:id/${path}`, (request) => {
      const id = request.params.id as string;
      // The person comes from the token and never from the request's body. A missing or wrong
      // token is refused in bearer, before the answer runs.
      return answer(id, calls.bearer(id, request.header('x-call-action-token')), request as CallerRequest);
    });
  const leaveByToken = (path: string, fallback: string) =>
    byToken('POST', path, (id, userId, { body }) => {
      calls.leave(id, userId, optionalText(body, 'reason') ?? fallback);
      return { success: true };
    });

  // Answer and join do the same thing under two paths.
  return [
    route('POST', '/api/calls/initiate', ({ body, caller, host }) => {
      // Anything but video counts as a voice call.
      const type = body.call_type === 'video' ? 'video' : 'voice';
      // The call returned may be one that is going on in the conversation already; the caller then
      // gets credentials for that one.
      return credentials(calls.start(requiredText(body, 'conversation_id'), type, caller), caller.userId, host);
    }),
    route('GET', '/api/calls/active', ({ caller }) => {
      const call = calls.activeFor(caller.userId, caller.deviceId);
      if (!call) throw notFound('Call');
      // Their names, joined by commas, stand in where the conversation has no name.
      const others = [...call.guests.keys()].filter((id) => id !== caller.userId);
      // Until somebody has answered, active_seconds is null; 61.9 seconds after that it is 61.
      return {
        call_id: call.id,
        conversation_id: call.conversationId,
        call_type: call.type,
        started_by: call.startedBy,
        peer_name: membership.conversation(call.conversationId).name || others.map((id) => calls.nameOf(id)).join(', '),
        room_name: call.id,
        active_seconds: call.answeredAt ? Math.floor((Date.now() - call.answeredAt) / 1000) : null,
      };
    }),
    route(
      'POST',
      '/api/calls/:id/answer',
      own((id, { caller, host }) => credentials(calls.answer(id, caller), caller.userId, host)),
    ),
    route(
      'POST',
      '/api/calls/:id/join',
      own((id, { caller, host }) => credentials(calls.answer(id, caller), caller.userId, host)),
    ),
    route(
      'GET',
      '/api/calls/:id/token',
      own((id, { caller, host }) => tokenFor(id, caller.userId, host)),
    ),
    route(
      'POST',
      '/api/calls/:id/joined',
      own((id, { caller }) => {
        calls.joined(id, caller.userId);
        return { success: true };
      }),
    ),
    route('POST', '/api/calls/:id/decline', leave('declined')),
    route('POST', '/api/calls/:id/end', leave('ended')),
    byToken('GET', 'token', (id, userId, { host }) => tokenFor(id, userId, host)),
    leaveByToken('decline', 'declined'),
    leaveByToken('end', 'ended'),
    route('GET', '/api/conversations/:id/calls', ({ params, query, caller }) => {
      // This refuses people who aren't in the conversation, so it comes before the queries.
      const { id } = membership.conversationFor(params.id as string, caller.userId);
      return {
        calls: store.all(
          'SELECT * FROM calls WHERE conversation_id = ? ORDER BY started_at DESC LIMIT ? OFFSET ?',
          id,
          wholeNumber(query.get('limit'), 20, LONGEST_PAGE),
          wholeNumber(query.get('offset'), 0),
        ),
        total: store.get<{ n: number }>('SELECT count(*) AS n FROM calls WHERE conversation_id = ?', id)?.n ?? 0,
      };
    }),
  ];
}
