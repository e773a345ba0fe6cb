import type { Push } from 'phoenix';
import { useEffect, useMemo, useState } from 'react';
import type { Reply } from './ask';
import { useSocket } from './socket-provider';
import { type Topic, topicsOf } from './topic-registry';

type HeldTopic = { topic: Topic; join?: Reply } | { topic: null; join?: undefined };
const NONE: HeldTopic = { topic: null };

/**
 * Holds a topic while the socket is connected. `install` adds the handlers and gives back the function that ends what isn't ended with
 * the topic; while it changes its identity, the topic is joined anew.
 */
export function useTopic(name: string | undefined, install: ((topic: Topic) => (() => void) | undefined) | undefined) {
  const { socket, isConnected } = useSocket();
  const [held, setHeld] = useState(NONE);

  useEffect(() => {
    if (!socket || !isConnected || !name || !install) return;
    const topic = topicsOf(socket).lend(name);
    const end = install(topic);
    setHeld({ topic });
    topic.onJoin((join) => setHeld({ topic, join }));
    return () => {
      topic.giveBack();
      end?.();
      setHeld(NONE);
    };
  }, [socket, isConnected, name, install]);

  return { topic: held.topic, isJoined: held.join?.status === 'ok' };
}

/** A held topic as screens see it. What is pushed while it isn't joined is not sent. */
export const useChannelOf = ({ topic, isJoined }: ReturnType<typeof useTopic>) =>
  useMemo(
    () => ({
      channel: topic?.channel ?? null,
      push: (event: string, payload: object): Push | null => (topic?.isJoined() ? topic.channel.push(event, payload) : null),
      isConnected: isJoined,
      error: null,
    }),
    [topic, isJoined],
  );
