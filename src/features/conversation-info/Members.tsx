/*
 * Lists the participants of the conversation in rows of equal height. They are sorted first, and
 * each is then turned into the plain values that the memoized row compares. Here it is also
 * decided who gets a dot, a role and a press, from the user's own role and the state of the
 * member.
 */
import { useMemo } from 'react';
import { FlatList, useWindowDimensions } from 'react-native';
import type { ChatParticipant } from '@/chat/chat-message';
import { getParticipantDisplayAvatar, getParticipantDisplayName } from '@/chat/people-names';
import { getRoleDisplayText, getRoleName, hasAdminRole, isOwner, isRoleKnown } from '@/chat/roles';
import { innerList } from '@/platform/screen/inner-list';
import { useChannels } from '@/realtime/channels';
import { placeAmong } from '@/ui/components/rows/ConversationBaseButton';
import { RowGuard } from '@/ui/components/rows/RowGuard';
import { QueltText, SPACING_24, useTheme } from '@/ui/design';
import { useConversationInfoContext } from './conversation-info-context';
import { MemberRow } from './MemberRow';
import { isMember, sortMembers, statusText } from './members';

type Props = {
  currentUserParticipant: ChatParticipant | null;
  /** Takes the participant's own id. It has to stay the same function, or every row is drawn anew. */
  onMemberPress: (participantId: string) => void;
};

/** Everybody in the conversation. Admins press a row to change that member. */
export function Members({ currentUserParticipant: own, onMemberPress }: Props) {
  const { colors } = useTheme();
  const { conversation, isContactSynced } = useConversationInfoContext();
  // A set spares each row a walk through all online friends. It is built anew at every render, but
  // the rows receive only a boolean from it, so those whose value is the same aren't redrawn.
  const online = new Set(
    useChannels()
      .presence.getOnlineFriends()
      .map(({ userId }) => userId),
  );
  const ownId = own?.userId;
  // Sorts again when the participants or the own id change, not when somebody merely comes online.
  const members = useMemo(() => sortMembers(conversation.participants ?? [], ownId), [conversation.participants, ownId]);
  const isAdmin = hasAdminRole(own);
  // All rows are equally high, so that the list can jump to any of them.
  const height = 64 * Math.max(1, useWindowDimensions().fontScale);

  // `getItemLayout` relies on that height: at a font scale of 1.5 a row is 96 high and the one at
  // index 10 begins at 960. A scale below 1 still gives 64.
  return (
    <FlatList
      {...innerList}
      role="list"
      aria-label="Members"
      scrollEnabled={false}
      data={members}
      keyExtractor={({ id }) => id}
      style={{ borderRadius: 16, backgroundColor: colors.background_grouped_secondary }}
      getItemLayout={(_, index) => ({ length: height, offset: height * index, index })}
      // No more fit below the head of the screen; the others follow.
      initialNumToRender={6}
      windowSize={9}
      renderItem={({ item, index }) => {
        // The own row is named 'You', but its avatar keeps the real name. It also counts as online
        // without a look into the set.
        const isOwn = item.userId === ownId;
        // Whoever fails this test gets no dot, no role and no press. A press further needs an
        // admin as the user, and a row that is neither their own nor the owner's.
        const isIn = isMember(item);
        return (
          <RowGuard what="person">
            <MemberRow
              id={item.id}
              name={isOwn ? 'You' : getParticipantDisplayName(item)}
              avatarName={getParticipantDisplayName(item)}
              picture={getParticipantDisplayAvatar(item)}
              isOnline={isContactSynced && isIn ? isOwn || online.has(item.userId) : undefined}
              status={statusText(item)}
              role={isIn && isRoleKnown(item) ? getRoleDisplayText(getRoleName(item)) : ''}
              isAdmin={hasAdminRole(item)}
              height={height}
              index={placeAmong(index, members.length)}
              onPress={isAdmin && !isOwn && isIn && !isOwner(item) ? onMemberPress : undefined}
            />
          </RowGuard>
        );
      }}
      ListEmptyComponent={
        <QueltText BodyRegular color={colors.figure_secondary} style={{ textAlign: 'center', padding: SPACING_24 }}>
          No members found
        </QueltText>
      }
    />
  );
}
