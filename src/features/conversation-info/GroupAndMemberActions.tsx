/*
 * Draws one of two cards, depending on the type of the conversation in the context. A group gets
 * the actions that the person's rights allow; other conversations get a new group, the first
 * shared group and a way to the rest. The index tells a row its place in the card: 0 is the first,
 * 1 one in between, -1 the last, and undefined a row that stands alone.
 */
import { StyleSheet, View } from 'react-native';
import { mayInGroup } from '@/chat/group-rights';
import { ActionRow } from '@/ui/components/rows/ActionRow';
import { CardHeading } from '@/ui/components/rows/CardHeading';
import { SPACING_8 } from '@/ui/design';
import { useConversationInfoContext } from './conversation-info-context';
import { SharedGroupRow } from './SharedGroupsModal';
import type { SharedGroupEntry } from './shared-groups';

type Props = {
  onNewGroupPress: () => void;
  onAddMembersPress: () => void;
  onGroupSettingsPress: () => void;
  sharedGroups: SharedGroupEntry[];
  onSharedGroupPress: (groupId: string) => void;
  onSeeAllPress: () => void;
  /** what the conversation is called in "Create a group with …" */
  conversationName: string;
};

/** More people and other groups; in a group what may be done with it. */
export function GroupAndMemberActions({ conversationName, sharedGroups, onSharedGroupPress, ...actions }: Props) {
  const { conversation, currentUserId } = useConversationInfoContext();
  if (conversation.type === 'group') {
    const own = conversation.participants?.find(({ userId }) => userId === currentUserId);
    const mayAdd = mayInGroup(conversation, own, 'canAddMembers');
    const mayEdit = mayInGroup(conversation, own, 'canEditGroupSettings');
    // With neither right there is no row to show, so no empty card is drawn either.
    if (!mayAdd && !mayEdit) return null;
    // With both rights this gives 0 and -1. With only one, the empty array leaves both names
    // undefined, and the remaining row is drawn as standing alone.
    const [first, last] = mayAdd && mayEdit ? [0, -1] : [];
    return (
      <View style={styles.rows}>
        {mayAdd && <ActionRow index={first} icon="person-2-fill" label="Add Members" onPress={actions.onAddMembersPress} />}
        {mayEdit && <ActionRow index={last} icon="settings-fill" label="Group Settings" onPress={actions.onGroupSettingsPress} />}
      </View>
    );
  }

  const [group] = sharedGroups;
  // Decides the rows and their places. With 0 groups New Group stands alone; with 1 it gets 0 and
  // the group -1; with 3 it gets 0, the first group 1 and See All -1.
  const count = sharedGroups.length;
  return (
    <View style={styles.part}>
      {count > 0 && <CardHeading>{`We share ${count} ${count === 1 ? 'group' : 'groups'}!`}</CardHeading>}
      <View style={styles.rows}>
        <ActionRow
          index={count ? 0 : undefined}
          icon="person-2-fill"
          label="New Group"
          text={`Create a group with ${conversationName}`}
          onPress={actions.onNewGroupPress}
        />
        {group && <SharedGroupRow group={group} index={count === 1 ? -1 : 1} onPress={onSharedGroupPress} />}
        {count > 1 && <ActionRow index={-1} start={<View style={styles.indent} />} label="See All" onPress={actions.onSeeAllPress} />}
      </View>
    </View>
  );
}

/**
 * The indent fills the start of See All, which has no icon there, with 40 of empty space.
 */
const styles = StyleSheet.create({
  part: { gap: SPACING_8 },
  rows: { gap: 1 },
  indent: { width: 40 },
});
