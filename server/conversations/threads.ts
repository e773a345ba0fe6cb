import { Refused, type Topic } from '../realtime/channel';
import type { Connections } from '../realtime/connections';
import type { Store } from '../store/store';
import { hidesFrom } from './blocks';
import type { ConversationLog } from './log';
import type { Membership } from './membership';

const PAGE = 50;

/** What hangs off one message, whose id the thread has. Replies are written in the conversation, where they can be encrypted. */
export const threadTopic =
  (store: Store, log: ConversationLog, membership: Membership, connections: Connections): Topic =>
  (channel) => {
    const { userId } = channel.caller;
    const parent = log.message(channel.id);
    const isMember = parent && membership.isIn(parent.conversation_id, userId);
    // A page that begins here is empty for members who joined after the message.
    const [found] = isMember ? log.page(parent.conversation_id, userId, 1, parent.number + 1).messages : [];
    if (!parent || found?.id !== channel.id) throw new Refused('NOT_FOUND', 'There is no such thread.');
    return {
      events: {
        load_history: ({ cursor }) => log.page(parent.conversation_id, userId, PAGE, Number(cursor) || 0, channel.id),
        mark_as_read: () => {},
        typing_start() {
          // Typing is hidden while the person hasn't answered the request, has left, or is blocked.
          if (!membership.activeIds(parent.conversation_id).includes(userId)) return;
          if (membership.isBlocked(membership.conversation(parent.conversation_id), userId)) return;
          for (const memberId of membership.memberIds(parent.conversation_id))
            if (memberId !== userId && !hidesFrom(store, parent.conversation_id, userId, memberId))
              for (const other of connections.channels(memberId, channel.topic))
                other.push('typing_update', { userId, timestamp: Date.now() });
        },
        typing_stop: () => {},
      },
    };
  };
