/*
 * Keeps the replies to single messages in step with the server, over one topic for each thread.
 * ThreadProvider joins the thread state of the chat store with the operations, and follows the
 * topic of the active thread; useThread hands the result to components. What comes in on the topic
 * goes through toldMessages into the store, and reaches the screens from there. What goes out uses
 * push, which takes the topic for one event and sends nothing without a connection.
 */
import { createContext, type ReactNode, useCallback, useContext, useMemo } from 'react';
import type { ChatMessage, ThreadInfo } from '@/chat/chat-message';
import { withoutLocalFiles } from '@/chat/clean-incoming';
import { EMPTY_OBJECT } from '@/chat/store/chat-state';
import { type ChatStore, useChatStore, useChatStoreApi } from '@/chat/store/chat-store';
import { useOwnDevice } from '@/device/device-provider';
import type { OwnDevice } from '@/device/own-device';
import { useSocket } from '@/line/socket-provider';
import { refusalText, type Topic, withTopic } from '@/line/topic-registry';
import { useTopic } from '@/line/use-topic';
import { clock } from '@/platform/basics/clock';
import { isId } from '@/platform/basics/ids';
import { isRecord } from '@/platform/basics/is-record';
import { log } from '@/platform/basics/log';
import { toldMessages } from './conversations/told-messages';

type ThreadOperations = {
  setActiveThread(id: string | null): void;
  /** Only where texts aren't encrypted: this road has no cipher. */
  sendThreadMessage(threadId: string, message: ChatMessage): Promise<void>;
  loadThreadHistory(threadId: string, cursor?: string): Promise<void>;
  markThreadAsRead(threadId: string): Promise<void>;
  sendTypingIndicator(threadId: string): void;
  clearTypingIndicator(threadId: string): void;
};
type ThreadContextValue = ThreadOperations & Pick<ChatStore, 'activeThread' | 'threadMessages' | 'threadTypingUsers'>;

const ThreadContext = createContext<ThreadContextValue | null>(null);
const TYPING_MS = 3000;
const topicOf = (threadId: string) => `thread:${threadId}`;

/** The replies to single messages, each with a topic of its own. */
export function useThread(): ThreadContextValue {
  // The context starts as null, so a component outside the provider gets an error here and not a
  // value without operations.
  const value = useContext(ThreadContext);
  if (!value) throw new Error('useThread must be used within a ThreadProvider');
  return value;
}

/** Hears what is new in a thread while it is shown. */
export function useLiveThread(threadId: string | undefined) {
  const store = useChatStoreApi();
  const device = useOwnDevice();
  const follow = useCallback(
    (topic: Topic) => {
      const id = threadId ?? '';
      topic.on('message_new', async (payload) => {
        if (!device || !isRecord(payload)) return;
        for (const message of await toldMessages(device, [payload.message])) store.getState().addThreadMessage(id, message);
      });
      topic.on('typing_update', (payload) => {
        // The timestamp only has to be there; its value isn't used.
        if (!isRecord(payload) || !payload.timestamp || !isId(payload.userId)) return;
        const { userId } = payload;
        store.getState().addThreadTypingUser(id, userId);
        // No stop event is listened for here, so time has to take the name away: added at 0 ms, it
        // is removed by this timer at 3000 ms.
        setTimeout(() => store.getState().removeThreadTypingUser(id, userId), TYPING_MS);
      });
      topic.onJoin(({ status, response }) => status === 'error' && log.error('Failed to join thread channel:', response));
      return undefined;
    },
    [threadId, device, store],
  );
  useTopic(threadId && topicOf(threadId), follow);
}

async function mayGoInClear({ conversations }: OwnDevice, { conversationId }: ChatMessage) {
  const conversation = await conversations.getConversation(conversationId);
  // A conversation that isn't found counts as a no, so a missing row can't let a text out
  // unencrypted. With isEncrypted false, a direct conversation is still refused, and one of
  // another type passes.
  return conversation !== undefined && conversation !== null && conversation.type !== 'direct' && !conversation.isEncrypted;
}

function useOperations(): ThreadOperations {
  const { socket, isConnected } = useSocket();
  const store = useChatStoreApi();
  const device = useOwnDevice();
  return useMemo(() => {
    const push = async (threadId: string, event: string, payload: object, failure: string) => {
      // Without a connection this gives undefined and doesn't throw. An answer other than ok does
      // throw, with the server's words if refusalText finds some, otherwise with the caller's.
      if (!socket || !isConnected || !threadId) return undefined;
      const { status, response } = await withTopic(socket, topicOf(threadId), (topic) => topic.push(event, payload));
      if (status !== 'ok') throw new Error(refusalText(response) ?? failure);
      return response;
    };
    // The callers get no promise back, so a failure has to be caught here or it would be an
    // unhandled rejection.
    const mention = (event: string) => (threadId: string) => {
      push(threadId, event, {}, 'Nobody was told').catch((failure) => log.warn('[Threads] Typing:', failure));
    };
    return {
      setActiveThread: (id) => store.getState().setActiveThread(id),
      async sendThreadMessage(threadId, message) {
        const failure = 'Failed to send thread message';
        // Checked before anything is pushed. Without a device the conversation can't be looked up,
        // so that is refused as well.
        if (!device || !(await mayGoInClear(device, message))) throw new Error(failure);
        const threadInfo: ThreadInfo = { threadID: threadId, replyCount: 0, lastReplyAt: clock.iso() };
        // threadInfo is set last and so replaces one that the message already has.
        await push(threadId, 'new_message', { thread_id: threadId, message: { ...withoutLocalFiles(message), threadInfo } }, failure);
      },
      async loadThreadHistory(threadId, cursor) {
        const reply = await push(threadId, 'load_history', cursor ? { cursor } : {}, 'Failed to load thread history');
        // Without a connection the reply is undefined, which is no record, so the thread's
        // messages in the store stay as they are.
        if (device && isRecord(reply)) store.getState().setThreadMessages(threadId, await toldMessages(device, reply.messages));
      },
      async markThreadAsRead(threadId) {
        await push(threadId, 'mark_as_read', {}, 'Failed to mark thread as read');
      },
      sendTypingIndicator: mention('typing_start'),
      clearTypingIndicator: mention('typing_stop'),
    };
  }, [socket, isConnected, store, device]);
}

export function ThreadProvider({ children }: { children: ReactNode }) {
  const activeThread = useChatStore((state) => state.activeThread);
  // The shared constant gives the selector the same object each time; a new {} would look like a
  // change of the state whenever it is read.
  const threadMessages = useChatStore((state) => state.threadMessages ?? EMPTY_OBJECT);
  const threadTypingUsers = useChatStore((state) => state.threadTypingUsers ?? EMPTY_OBJECT);
  const operations = useOperations();
  useLiveThread(activeThread?.id);
  // Whoever uses the context renders again when this object is another one, so it is rebuilt just
  // when one of its parts has changed.
  const value = useMemo(
    () => ({ activeThread, threadMessages, threadTypingUsers, ...operations }),
    [activeThread, threadMessages, threadTypingUsers, operations],
  );
  return <ThreadContext value={value}>{children}</ThreadContext>;
}
