import { StyleSheet, View } from 'react-native';
import { ConversationBaseButton } from '@/ui/components/ConversationBaseButton';
import { GLYPHS, type GlyphName, QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { useConversationInfoContext } from './conversation-info-context';
import { hasAdminRole } from './roles';

type Props = {
  onNewGroupPress: () => void;
  onAddMembersPress: () => void;
  /** what the conversation is called in "Create a group with …" */
  conversationName: string;
};

/** More people: into the group, or together with these ones into a new group. */
export function GroupAndMemberActions({ onNewGroupPress, onAddMembersPress, conversationName }: Props) {
  const { conversation, currentUserId } = useConversationInfoContext();
  if (conversation.type !== 'group')
    return <Action glyph="person-2-fill" label="New Group" text={`Create a group with ${conversationName}`} onPress={onNewGroupPress} />;
  const mayAdd = conversation.canAddMembers || hasAdminRole(conversation.participants?.find(({ userId }) => userId === currentUserId));
  return mayAdd ? <Action glyph="person-2-fill" label="Add Members" onPress={onAddMembersPress} /> : null;
}

function Action({ glyph, label, text, onPress }: { glyph: GlyphName; label: string; text?: string; onPress: () => void }) {
  const { colors } = useTheme();
  return (
    <ConversationBaseButton
      onPress={onPress}
      leftContent={
        <View style={[styles.disc, { backgroundColor: colors.primary_accent_blue_15 }]}>
          <QueltText BodyRegular aria-hidden color={colors.primary_accent_blue}>
            {GLYPHS[glyph].char}
          </QueltText>
        </View>
      }
      rightContent={
        <QueltText FootnoteEmphasized aria-hidden color={colors.figure_tertiary}>
          {GLYPHS['chevron-right'].char}
        </QueltText>
      }
      style={[styles.row, { backgroundColor: colors.background_grouped_secondary }]}
    >
      <QueltText BodyRegular>{label}</QueltText>
      {text && (
        <QueltText SubheadRegular numberOfLines={1} color={colors.figure_secondary}>
          {text}
        </QueltText>
      )}
    </ConversationBaseButton>
  );
}

const styles = StyleSheet.create({
  disc: { width: 40, height: 40, borderRadius: 20, alignItems: 'center', justifyContent: 'center' },
  row: { minHeight: 64, gap: SPACING_12, paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 },
});
