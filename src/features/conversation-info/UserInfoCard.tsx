/*
 * Draws the head of a conversation's info screen: a tinted band, the avatar that overlaps it, the
 * name and a line about who is in it. The conversation and the reader's id come from the context,
 * so the card throws outside its provider; only the presence text and the action for a description
 * arrive as props. The type decides the rest: a group shows its description or, where that is
 * missing and an action was passed, a pill that asks for one.
 */
import { StyleSheet, View } from 'react-native';
import { getConversationAvatar, getConversationName, getParticipantDisplayName } from '@/chat/people-names';
import { COLUMN } from '@/platform/screen/screen-size';
import { Touchable } from '@/platform/screen/touchable';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { GLYPHS, QueltText, SPACING_8, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { useConversationInfoContext } from './conversation-info-context';
import { isMember } from './members';

type Props = {
  /** Somebody's, who is there just now. */
  status?: string;
  /** Lets the person write what the group is about, where they may. */
  onPressAddStatus?: () => void;
};

/** What the conversation is called, and who or how many are in it. */
export function UserInfoCard({ status, onPressAddStatus }: Props) {
  const { colors } = useTheme();
  const { conversation, currentUserId } = useConversationInfoContext();
  const { type, participants = [], description } = conversation;
  const name = getConversationName(conversation, currentUserId) ?? '';
  // Those who left are still among the participants, so they are filtered out first: three people
  // of whom one has the status "left" give "2 members".
  const count = participants.filter(isMember).length;
  // Both texts are worked out whatever the type is, and `line` then picks one.
  const about = {
    direct: `@${getParticipantDisplayName(participants.find(({ userId }) => userId !== currentUserId))}`,
    group: `${count} ${count === 1 ? 'member' : 'members'}`,
  };
  // Another type has no entry in `about` and gets no line.
  const line = type === 'direct' || type === 'group' ? about[type] : undefined;
  return (
    <View style={styles.card}>
      <View style={[styles.cover, { backgroundColor: colors.primary_accent_blue_15 }]} />
      <View style={[styles.ring, { borderColor: colors.background_grouped_primary, backgroundColor: colors.background_grouped_primary }]}>
        <NameAvatar name={name} picture={getConversationAvatar(conversation, currentUserId)} size={96} />
        {status && <View role="img" aria-label={status} style={[styles.dot, { backgroundColor: colors.status_success }]} />}
      </View>
      <QueltText Title2_Emphasized role="heading" numberOfLines={3} style={styles.text}>
        {name}
      </QueltText>
      {line && (
        <QueltText SubheadRegular numberOfLines={1} color={colors.figure_secondary} style={styles.text}>
          {line}
        </QueltText>
      )}
      {type === 'group' && !description && onPressAddStatus && (
        <Touchable hitSlop={8} onPress={onPressAddStatus} style={[styles.pill, { backgroundColor: colors.background_grouped_secondary }]}>
          <QueltText FootnoteEmphasized color={colors.primary_accent_blue}>
            {`${GLYPHS.edit.char} Add Group Description`}
          </QueltText>
        </Touchable>
      )}
      {type === 'group' && Boolean(description) && (
        <QueltText SubheadRegular style={[styles.text, styles.description]}>
          {description}
        </QueltText>
      )}
    </View>
  );
}

/**
 * The cover is absolute and takes no room in the column. Content starts at 48, and the 96-point
 * avatar with its ring of 4 on each side is 104 tall, so its middle falls at 100, near the lower
 * edge of the cover at 104. The ring's radius of 52 is half of that 104, which makes it a circle.
 */
const styles = StyleSheet.create({
  card: { alignItems: 'center', gap: 4, paddingTop: 48, paddingBottom: SPACING_24 },
  cover: { position: 'absolute', top: 0, left: 0, right: 0, height: 104 },
  ring: { borderWidth: 4, borderRadius: 52, marginBottom: SPACING_8 },
  dot: { position: 'absolute', right: 6, bottom: 6, width: 16, height: 16, borderRadius: 8 },
  text: { ...COLUMN, textAlign: 'center', paddingHorizontal: SPACING_24 },
  pill: { marginTop: SPACING_8, minHeight: 32, borderRadius: 16, paddingHorizontal: SPACING_16, justifyContent: 'center' },
  description: { paddingTop: SPACING_16 },
});
