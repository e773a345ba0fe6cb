import type { Channel } from 'phoenix';

/** how long a join or a push waits for its answer */
export const REPLY_MS = 5000;

/** 'timeout' says that no answer came in time, or that the connection dropped and none can come any more. */
export type Reply = { status: 'ok' | 'error'; response: unknown } | { status: 'timeout'; response?: undefined };

/** what sending takes of a channel */
export type PushChannel = Pick<Channel, 'push' | 'onError' | 'off'>;

/** channels of sockets that were given up: nothing leaves on them any more, and nothing comes */
const ended = new WeakSet<object>();

export const endChannel = (channel: object) => void ended.add(channel);
export const hasEnded = (channel: object) => ended.has(channel);

/** Sends an event and gives the answer, a refusal included. Fails only when the channel refuses to send. */
export async function ask(channel: PushChannel, event: string, payload: object, timeoutMs = REPLY_MS): Promise<Reply> {
  if (hasEnded(channel)) return { status: 'timeout' };
  const push = channel.push(event, payload, timeoutMs);
  if (!push?.receive) return { status: 'ok', response: undefined };
  return new Promise((done) => {
    const settle = (reply: Reply) => {
      clearTimeout(timer);
      channel.off('phx_error', lost);
      done(reply);
    };
    const expire = () => settle({ status: 'timeout' });
    const timer = setTimeout(expire, timeoutMs);
    // The answer would come over the connection that has just gone.
    const lost = channel.onError(expire);
    push
      .receive('ok', (response) => settle({ status: 'ok', response }))
      .receive('error', (response) => settle({ status: 'error', response }))
      .receive('timeout', expire);
  });
}
