/*
 * Puts together the details screen of a conversation and decides where each press leads. Details
 * works out the other participants, the person's rights and the contact state from the
 * conversation, and gives them to the parts through the provider and props. A single state names
 * the open sheet, so two are never open together. Search and pin presses first leave a request in
 * the chat store and then navigate to the conversation.
 */
import { useNavigation } from '@react-navigation/native';
import { useCallback, useState } from 'react';
import type { ChatConversation, ChatParticipant } from '@/chat/chat-message';
import { mayInGroup } from '@/chat/group-rights';
import { isOut } from '@/chat/may-write';
import { isMutedNow } from '@/chat/mute';
import { getConversationName } from '@/chat/people-names';
import { hasAdminRole } from '@/chat/roles';
import { useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { useConversationLinksQuery } from '@/data/conversations/conversation-queries';
import { useBlock } from '@/features/block/use-block';
import { MuteSheet } from '@/features/mute/MuteSheet';
import { useMuteEnd } from '@/features/mute/use-conversation-mute';
import type { RouteParams } from '@/navigation/route-params';
import { ROUTES } from '@/navigation/routes';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { BottomContainerModal } from '@/ui/components/sheets/BottomContainerModal';
import { OptionSheet } from '@/ui/components/sheets/OptionSheet';
import { ConversationInfo } from './ConversationInfo';
import { ConversationOptionsModal } from './ConversationOptionsModal';
import { GroupOptionsModal } from './GroupOptionsModal';
import { SharedGroupsModal } from './SharedGroupsModal';
import { useSharedGroups } from './shared-groups';
import { UserInfoCard } from './UserInfoCard';
import { useSaveContact } from './use-save-contact';
import { WithConversation } from './WithConversation';

/** Who is in a conversation, what they have shared, and what can be done with it. */
export const ConversationInfoScreen = () => (
  <WithConversation title="Conversation Info">{(conversation, own) => <Details conversation={conversation} own={own} />}</WithConversation>
);

/** The tabs in their order. What each shows stands in `tab` below. */
const TABS = ['Members', 'Media', 'Pins', 'Links', 'Files'] as const;

function Details({ conversation, own }: { conversation: ChatConversation; own: ChatParticipant | null }) {
  const navigation = useNavigation();
  const store = useChatStoreApi();
  const userId = useUser()?.id ?? '';
  const { id, type, participants = [] } = conversation;
  const others = participants.filter((participant) => participant.userId !== userId);
  // In a direct conversation only the other participant counts, so a contact entry on the person's
  // own side can't hide Save Contact. Elsewhere one participant with a contact is enough.
  const isContactSynced = type === 'direct' ? Boolean(others[0]?.contact) : participants.some(({ contact }) => contact);
  // Asked for as soon as the screen opens, whichever tab is chosen. Until there is data, the Links
  // tab gets an empty list along with isLoading.
  const links = useConversationLinksQuery(id);
  // Read once for both the card and the Shared Groups sheet, so the count in the one matches the
  // rows in the other.
  const sharedGroups = useSharedGroups(conversation, userId);
  // Its isPending makes the Save Contact button busy and is checked again in the press handler, so
  // a second press starts no second save. Without another participant the press does nothing.
  const saveContact = useSaveContact();
  const { isBlocked, toggleBlocked } = useBlock(conversation);
  useMuteEnd(own?.mutedUntil);

  const [openSheet, setOpenSheet] = useState<'mute' | 'options' | 'groups' | 'member'>();
  const close = () => setOpenSheet(undefined);
  // The chosen member stays while the sheet slides out.
  const [chosenId, setChosenId] = useState<string>();
  // Found anew on each render by the participant's id, not the userId. The sheet thus follows
  // changes to the member, and loses its content if they are no longer in the list.
  const chosen = participants.find((participant) => participant.id === chosenId);
  // Runs for a press by anybody, admin or not. The sheet's visible condition asks for the admin
  // role as well, so for others the state changes but nothing opens.
  const choose = useCallback((participantId: string) => {
    setChosenId(participantId);
    setOpenSheet('member');
  }, []);

  // Serves blocking and unblocking alike, since it toggles; the sheet's row takes its word from
  // isBlocked.
  const block = () => {
    close();
    toggleBlocked();
  };

  /** Back to the conversation where it stands beneath this screen. */
  const show = (params: RouteParams['conversation']) => navigation.navigate(ROUTES.CONVERSATION, params, { pop: true });
  // Called from the card and from the Shared Groups sheet. For the sheet the close is needed, as
  // it would otherwise stay open on this screen; for the card it changes nothing.
  const showGroup = (conversationId: string) => {
    close();
    show({ conversationId });
  };
  // The flag goes into the store before the navigation, so it is already set when the conversation
  // comes into view.
  const search = () => {
    store.getState().setShouldTriggerSearch(true);
    show({ conversationId: id });
  };
  const showPin = (messageId: string) => {
    store.getState().setScrollToMessage(messageId);
    show({ conversationId: id, messageId, source: 'pin' });
  };
  const edit = () => navigation.navigate(ROUTES.CONVERSATION_EDIT_SCREEN, { conversationId: id });
  // Gives both the header its Edit action and the info card its press handler, so the two appear
  // under the same right. Outside groups it is false, whatever the participant's role.
  const mayEdit = type === 'group' && mayInGroup(conversation, own, 'canEditGroupSettings');

  // Holds functions, not elements, so a tab's content is created only when TabBar asks for it.
  // Each label in TABS needs an entry here, or there would be nothing to call for it.
  const tab = {
    Members: () => <ConversationInfo.Members currentUserParticipant={own} onMemberPress={choose} />,
    Media: () => <ConversationInfo.Media />,
    Files: () => <ConversationInfo.Files />,
    Pins: () => <ConversationInfo.Pins onMessagePress={showPin} />,
    Links: () => <ConversationInfo.Links links={links.data ?? []} isLoading={links.isLoading} />,
  };

  // Buttons are taken away below by undefined callbacks: Mute when isOut holds, More in all but
  // direct conversations, and Video Chat because it is given none. A group the person is still in
  // therefore shows Mute and Search.
  return (
    <ScreenFrame
      title={type === 'group' ? 'Group Info' : 'Conversation Info'}
      action={mayEdit ? { label: 'Edit', onPress: edit } : undefined}
    >
      <ConversationInfo.Provider conversation={conversation} currentUserId={userId} isContactSynced={isContactSynced}>
        <ConversationInfo.Body>
          <UserInfoCard onPressAddStatus={mayEdit ? edit : undefined} />
          <ConversationInfo.Container>
            <ConversationInfo.ActionButtons
              isMuted={isMutedNow(own)}
              onMutePress={isOut(conversation, own) ? undefined : () => setOpenSheet('mute')}
              onSearchPress={search}
              onMorePress={type === 'direct' ? () => setOpenSheet('options') : undefined}
              isSavingContact={saveContact.isPending}
              onSaveContactPress={() =>
                others[0] && !saveContact.isPending && saveContact.mutate({ contactUserId: others[0].userId, conversationId: id })
              }
            />
            <ConversationInfo.GroupAndMemberActions
              conversationName={getConversationName(conversation, userId) ?? ''}
              sharedGroups={sharedGroups}
              onSharedGroupPress={showGroup}
              onSeeAllPress={() => setOpenSheet('groups')}
              onNewGroupPress={() =>
                navigation.navigate(ROUTES.ADD_GROUP_MEMBERS_SCREEN, { participants: others.map((participant) => participant.userId) })
              }
              onAddMembersPress={() => navigation.navigate(ROUTES.ADD_CONVERSATION_MEMBERS_SCREEN, { conversationId: id })}
              onGroupSettingsPress={() => navigation.navigate(ROUTES.GROUP_SETTINGS_PERMISSIONS_SCREEN, { conversationId: id })}
            />
            <ConversationInfo.TabBar tabs={TABS}>{(label) => tab[label]()}</ConversationInfo.TabBar>
          </ConversationInfo.Container>
        </ConversationInfo.Body>
        {type === 'direct' && (
          <OptionSheet title="Options" initialHeight={200} visible={openSheet === 'options'} onClose={close}>
            <ConversationOptionsModal isBlocked={isBlocked} onBlockPress={block} />
          </OptionSheet>
        )}
        <BottomContainerModal visible={openSheet === 'member' && hasAdminRole(own)} onRequestClose={close} headerTitle="Options">
          {chosen && <GroupOptionsModal participant={chosen} onClose={close} />}
        </BottomContainerModal>
      </ConversationInfo.Provider>
      <MuteSheet participant={own} visible={openSheet === 'mute'} onClose={close} />
      <OptionSheet title="Shared Groups" visible={openSheet === 'groups'} onClose={close}>
        <SharedGroupsModal sharedGroups={sharedGroups} onPress={showGroup} />
      </OptionSheet>
    </ScreenFrame>
  );
}
