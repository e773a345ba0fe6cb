import { Dimensions } from 'react-native';
import { onlyReads } from '@/chat/may-write';
import { startReply } from '@/chat/reply-context';
import { useChatStoreApi } from '@/chat/store/chat-store';
import type { Opening } from '@/platform/motion/hold-and-pull';
import { liftMessage } from './lifted-message';
import { openThread } from './MessageBoxThread';
import { useMessageBoxContext, useSequence } from './message-box-context';
import { threadOf } from './thread-of';

/** From this window width on, a click opens the menu at the pointer. In a narrower window it would cover the message. */
const WIDE = 700;

/**
 * What a message does when it is held or its options are asked for, and when it is pulled aside. Null where it takes no gestures at all: in
 * a thread, or as the copy above the conversation.
 */
export function useMessageGestures() {
  const { message, activeDM, isInPortal, inThread, isDeleted, composerRef, currentUserId } = useMessageBoxContext();
  const sequence = useSequence();
  const store = useChatStoreApi();
  if (isInPortal || inThread || !activeDM) return null;

  const longPress = ({ box, pointer }: Opening) => {
    const isWide = Dimensions.get('window').width >= WIDE;
    liftMessage({ ...sequence, message, composerRef, box, pointer: isWide ? pointer : undefined });
  };
  const threadId = threadOf(message);
  const handleReplyTrigger = () => {
    if (threadId) return openThread(activeDM.id, threadId);
    startReply(store, message, activeDM);
    composerRef?.current?.keyboardOpen();
  };
  return {
    longPress: isDeleted ? undefined : longPress,
    handleReplyTrigger: threadId || !onlyReads(activeDM, currentUserId) ? handleReplyTrigger : undefined,
  };
}
