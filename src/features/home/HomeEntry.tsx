import { memo } from 'react';
import { StyleSheet } from 'react-native';
import { useChatStore, useChatStoreApi } from '@/chat/store/chat-store';
import { usePane } from '@/platform/screen/screen-size';
import { useStoreWhenSeen } from '@/platform/screen/sight';
import { RowGuard } from '@/ui/components/rows/RowGuard';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';
import { ConversationRow } from './ConversationRow';
import type { HomeSearchListItem } from './home-list';
import { MessageHitRow } from './MessageHitRow';
import type { ConversationRowActions } from './use-row-actions';

type Props = {
  entry: HomeSearchListItem;
  userId: string;
  unreadCount: number;
  isSearchResult: boolean;
  isSelection: boolean;
  selected: boolean;
  actions: ConversationRowActions;
};

/** One line of the home list or of its search. */
export const HomeEntry = memo(function HomeEntry(props: Props) {
  return (
    <RowGuard what={props.entry.type === 'message' ? 'message' : 'chat'}>
      <Entry {...props} />
    </RowGuard>
  );
});

function Entry({ entry, ...props }: Props) {
  const { colors } = useTheme();
  if (entry.type === 'conversation')
    return <LiveConversationRow item={entry.conversation} marksArchive={props.isSearchResult} {...props} />;
  if (entry.type === 'message') return <MessageHitRow {...entry} userId={props.userId} actions={props.actions} />;
  return (
    <QueltText FootnoteEmphasized role="heading" color={colors.figure_secondary} style={styles.heading}>
      {entry.title}
    </QueltText>
  );
}

type RowProps = Omit<Props, 'entry'> & {
  marksArchive: boolean;
  item: Extract<HomeSearchListItem, { type: 'conversation' }>['conversation'];
};

function LiveConversationRow(props: RowProps) {
  const localLatestMessage = useStoreWhenSeen(useChatStoreApi(), (state) => state.messages[props.item.id]?.[0] ?? null);
  const isBeside = usePane() === 'list';
  const isOpen = useChatStore(({ activeConversation }) => isBeside && activeConversation?.id === props.item.id);
  return <ConversationRow {...props} localLatestMessage={localLatestMessage} isOpen={isOpen} />;
}

const styles = StyleSheet.create({ heading: { paddingHorizontal: SPACING_16, paddingTop: SPACING_16, paddingBottom: SPACING_8 } });
