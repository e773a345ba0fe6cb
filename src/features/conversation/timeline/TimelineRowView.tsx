import { type RefObject, useEffect } from 'react';
import { StyleSheet, View } from 'react-native';
import type { ChatConversation } from '@/chat/chat-message';
import type { MessageInputHandle } from '@/chat/message-input-handle';
import MessageBox from '@/features/message/box/MessageBox';
import Animated from '@/platform/motion/motion';
import { COLUMN } from '@/platform/screen/screen-size';
import { RowGuard } from '@/ui/components/rows/RowGuard';
import { DateSeparator } from './DateSeparator';
import { CorrectedElsewhere, EarlierElsewhere } from './FirstWords';
import { SystemNotice } from './SystemNotice';
import { isAboutCorrection, isAboutEarlier } from './system-notices';
import type { TimelineRow } from './use-timeline-rows';

type Props = { row: TimelineRow; conversation: ChatConversation; composerRef: RefObject<MessageInputHandle | null> };

/** New messages that have faded in already. They must not do so again when they change or are scrolled back into view. */
const seen = new Set<string>();

const arrival = { animationName: { from: { opacity: 0 } }, animationDuration: 200 };

/** One row of a conversation. */
export function TimelineRowView({ row, conversation, composerRef }: Props) {
  const { id, isNews } = row;
  const isArriving = isNews && !seen.has(id);
  useEffect(() => {
    if (isNews) seen.add(id);
  }, [id, isNews]);
  // Only new messages fade in. An animated view costs more than the rest of a short message, so all others have a plain one.
  const Frame = isNews ? Animated.View : View;
  return (
    <Frame id={id} style={[styles.row, isArriving && arrival]}>
      <RowGuard what="message">
        <Content row={row} conversation={conversation} composerRef={composerRef} />
      </RowGuard>
    </Frame>
  );
}

function Content({ row: { entry, isFirst, isLast }, conversation, composerRef }: Props) {
  if (entry.type === 'system_notification' && isAboutEarlier(entry.notification)) return <EarlierElsewhere conversation={conversation} />;
  if (entry.type === 'system_notification' && isAboutCorrection(entry.notification))
    return <CorrectedElsewhere conversation={conversation} notification={entry.notification} />;
  if (entry.type === 'system_notification') return <SystemNotice notification={entry.notification} conversation={conversation} />;
  if (entry.type === 'date_separator') return <DateSeparator dateText={entry.dateText} isUnreadMarker={entry.isUnreadMarker} />;
  return (
    <MessageBox message={entry.message} activeDM={conversation} isFirstInSequence={isFirst} isLastInSequence={isLast} ref={composerRef} />
  );
}

const styles = StyleSheet.create({
  row: { ...COLUMN, paddingHorizontal: 12 },
});
