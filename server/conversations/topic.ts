/*
 * Builds the topic through which a device takes part in a conversation. Joining is open to anybody
 * who has ever been in it, while each event checks membership anew before its handler runs.
 * Messages, updates, reactions and keys are handled elsewhere and merely joined into one set of
 * events here; typing is handled on the spot, with a flag for each channel.
 */
import { type Channel, Refused, type Topic, type TopicHandlers } from '../realtime/channel';
import { presenceTopic } from '../realtime/mailbox';
import { camelKeys } from '../rest/camel';
import type { Input } from '../rest/input';
import { hidesFrom } from './blocks';
import { keyExchange } from './key-exchange';
import { isRepeated, receiveMessage } from './messages';
import { reactions } from './reactions';
import { isRequest } from './reading';
import type { ConversationServices } from './services';
import { receiveUpdate } from './updates';

/**
 * The payload is still as the client wrote it, so its keys are converted first. Whatever isn't
 * exactly true counts as a deletion for oneself.
 */
function isOwnDeletion(payload: Input) {
  const { action, isDeletedForAll } = camelKeys(payload) as Input;
  return action === 'delete' && isDeletedForAll !== true;
}

/** A conversation, whatever it was joined for. Sender and device are those of the socket, whatever a payload says. */
export function conversationTopic(services: ConversationServices): Topic {
  const { store, membership, connections, reading } = services;

  function tellTyping(channel: Channel, typing: boolean) {
    const { userId } = channel.caller;
    const userName = store.get<{ alias: string }>('SELECT alias FROM users WHERE id = ?', userId)?.alias ?? '';
    for (const memberId of membership.memberIds(channel.id)) {
      // The other devices of whoever types are skipped too, not just those from whom the person is
      // hidden.
      if (memberId === userId || hidesFrom(store, channel.id, userId, memberId)) continue;
      for (const other of connections.channels(memberId, channel.topic)) other.push('user_typing', { typing, userId, userName });
      for (const other of connections.channels(memberId, presenceTopic(memberId)))
        other.push('typing_indicator', { conversationId: channel.id, typing, userId, userName });
    }
  }

  return (channel) => {
    const refuse = () => {
      throw new Refused('NOT_PARTICIPANT', 'You are not in this conversation.');
    };
    if (!membership.hasBeenIn(channel.id, channel.caller.userId)) refuse();
    /** Whoever has left can do no more than delete what they have from their own devices, and hear what became of their last messages. */
    const isLeftToAll = (name: string, payload: Input) =>
      name === 'message:update' ? isOwnDeletion(payload) : name === 'new:local_message' && isRepeated(services, channel, payload);
    // Wraps each handler in the check. It can't be done once on joining, because somebody may
    // leave while their channel stays open.
    const forMembers = (events: TopicHandlers['events'] = {}) =>
      Object.fromEntries(
        Object.entries(events).map(([name, handle]) => [
          name,
          (payload: Input) => {
            if (!membership.isIn(channel.id, channel.caller.userId) && !isLeftToAll(name, payload)) refuse();
            return handle(payload);
          },
        ]),
      );
    let isTyping = false;
    const setTyping = (typing: boolean) => {
      const { userId } = channel.caller;
      // Whoever types for long says so again and again: the others' devices end the sign by themselves when they hear nothing.
      if (!(typing || isTyping) || isRequest(store, channel.id, userId)) return;
      // A block holds back only the start: a sign that was on before it came can still be ended.
      if (typing && membership.isBlocked(membership.conversation(channel.id), userId)) return;
      isTyping = typing;
      tellTyping(channel, typing);
    };
    return {
      left: () => {
        // Ends a sign that is still on. For a channel that wasn't typing, setTyping returns at
        // once and nobody is told.
        setTyping(false);
        reading.close(channel);
      },
      events: forMembers({
        typing: ({ typing }) => setTyping(typing === true),
        viewing: ({ viewing }) => (viewing === true ? reading.open(channel) : reading.close(channel)),
        read: ({ message_id: messageId, except }) => reading.read(channel, messageId, except),
        'new:local_message': (payload: Input) => receiveMessage(services, channel, payload),
        'message:update': (payload: Input) => receiveUpdate(services, channel, payload),
        ...reactions(services, channel),
        ...keyExchange(services, channel),
      }),
    };
  };
}
