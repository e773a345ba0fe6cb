import { type NavigationProp, useNavigation, useRoute } from '@react-navigation/native';
import { useCallback, useState } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { useConversationQuery } from '@/api/conversation-queries';
import type { ChatConversation } from '@/chat/chat-message';
import { useUser } from '@/chat/chat-store';
import { getConversationName } from '@/chat/people-names';
import type { RouteParams } from '@/navigation/navigation-ref';
import { ROUTES } from '@/navigation/routes';
import { Blank } from '@/ui/components/Blank';
import { HeaderComponent as Header } from '@/ui/components/HeaderComponent';
import { BottomContainerModal } from '@/ui/components/sheets/BottomContainerModal';
import { useTheme } from '@/ui/design';
import { ConversationInfo } from './ConversationInfo';
import { GroupOptionsModal } from './GroupOptionsModal';
import { UserInfoCard } from './UserInfoCard';

/** Who is in a conversation. */
export function ConversationInfoScreen() {
  const { colors } = useTheme();
  const { conversationId } = (useRoute().params ?? {}) as { conversationId?: string };
  const { data: conversation, isPending } = useConversationQuery(conversationId);
  return (
    <View style={[styles.screen, { backgroundColor: colors.background_grouped_primary }]}>
      <Header backgroundColor={colors.background_grouped_primary}>
        <Header.Left>
          <Header.BackButton />
        </Header.Left>
        <Header.Center>
          <Header.Title>{conversation?.type === 'group' ? 'Group Info' : 'Conversation Info'}</Header.Title>
        </Header.Center>
        <Header.Right />
      </Header>
      {conversation ? (
        <Details conversation={conversation} />
      ) : conversationId && isPending ? (
        <ActivityIndicator size="large" color={colors.figure_secondary} style={styles.screen} />
      ) : (
        <Blank glyph="person-2-fill" title="Nothing to show" text="You are not in this conversation, or it doesn't exist any more." />
      )}
    </View>
  );
}

function Details({ conversation }: { conversation: ChatConversation }) {
  const navigation = useNavigation<NavigationProp<RouteParams>>();
  const userId = useUser()?.id ?? '';
  const { id, type, participants = [] } = conversation;
  const own = participants.find((participant) => participant.userId === userId) ?? null;
  const others = participants.filter((participant) => participant.userId !== userId);
  const isContactSynced = type === 'direct' ? Boolean(others[0]?.contact) : participants.some(({ contact }) => contact);

  // The chosen member stays while the sheet slides out.
  const [chosenId, setChosenId] = useState<string>();
  const [isOpen, setOpen] = useState(false);
  const chosen = participants.find((participant) => participant.id === chosenId);
  const choose = useCallback((participantId: string) => {
    setChosenId(participantId);
    setOpen(true);
  }, []);
  const close = () => setOpen(false);

  return (
    <ConversationInfo.Provider conversation={conversation} currentUserId={userId} isContactSynced={isContactSynced}>
      <ConversationInfo.Body>
        <UserInfoCard />
        <ConversationInfo.Container>
          <ConversationInfo.GroupAndMemberActions
            conversationName={getConversationName(conversation, userId) ?? ''}
            onNewGroupPress={() =>
              navigation.navigate(ROUTES.ADD_GROUP_MEMBERS_SCREEN, {
                participants: others.map((participant) => participant.userId),
                conversationType: 'group',
              })
            }
            onAddMembersPress={() =>
              navigation.navigate(ROUTES.ADD_CONVERSATION_MEMBERS_SCREEN, { conversationId: id, conversationType: 'add_members' })
            }
          />
          <ConversationInfo.TabBar>
            {(tab) => {
              if (tab === 'Media') return <ConversationInfo.Media />;
              if (tab === 'Files') return <ConversationInfo.Files />;
              return <ConversationInfo.Members currentUserParticipant={own} onMemberPress={choose} />;
            }}
          </ConversationInfo.TabBar>
        </ConversationInfo.Container>
      </ConversationInfo.Body>
      <BottomContainerModal visible={isOpen} onRequestClose={close} headerTitle="Options">
        {chosen && <GroupOptionsModal participant={chosen} onClose={close} />}
      </BottomContainerModal>
    </ConversationInfo.Provider>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
});
