/*
 * Shows a card over the screen with one row for each reaction in a group, under a head with the
 * emoji and the count. The group comes ready from groupReactions, and people only serve to find
 * better names for the user ids in it. The card is open while the parent draws it, and closing is
 * left to onClose.
 */
import { Modal, Pressable, ScrollView, StyleSheet, useWindowDimensions, View } from 'react-native';
import type { ChatParticipant } from '@/chat/chat-message';
import { nameInLine, shortName } from '@/chat/people-names';
import { marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { useDialog } from '@/ui/components/overlay/use-dialog';
import { useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { MivraText } from '@/ui/design/typography/MivraText';
import type { ReactionGroup } from './reactions';

/**
 * Without people the rows fall back on what each reaction says about its sender.
 */
type Props = { group: ReactionGroup; people?: ChatParticipant[]; onClose: () => void };

/** Who has reacted with one emoji, and when. */
export const ReactionUsersList = ({ onClose, ...props }: Props) => (
  <Modal transparent visible statusBarTranslucent animationType="fade" onRequestClose={onClose}>
    <List {...props} onClose={onClose} />
  </Modal>
);

/**
 * Sits inside the Modal, so that its hooks live as long as the modal's content. Of the props, only
 * people may be missing.
 */
function List({ group: { emoji, count, users }, people, onClose }: Props) {
  const { colors } = useTheme();
  // The card takes four fifths of the width up to 420: 312 in a window 390 wide, 420 from 525 on.
  // At a height of 800 it is between 240 and 480 high.
  const { width, height } = useWindowDimensions();
  const box = useDialog(true, onClose);
  // One line style for the head and the rows, made here because its colour comes from the theme.
  const line = { borderBottomWidth: 1, borderBottomColor: colors.border_secondary };
  // Also the accessible name of the whole card. The count rises with each user added to the group,
  // so it matches the number of rows.
  const title = `${count} ${count === 1 ? 'reaction' : 'reactions'}`;
  // A row's name comes from the participants if they have one, then from the reaction itself,
  // shortened with a limit of 32. The || lets an empty name fall through to the user id, which ??
  // would not do. The time is written in the device's language and time zone.
  return (
    <View ref={box} aria-label={title} style={styles.layer}>
      <Pressable accessible={false} tabIndex={-1} onPress={onClose} style={[StyleSheet.absoluteFill, styles.backdrop]} />
      <View
        style={[
          styles.card,
          { backgroundColor: colors.fill_primary, width: Math.min(width * 0.8, 420), minHeight: height * 0.3, maxHeight: height * 0.6 },
        ]}
      >
        <View style={[styles.head, line]}>
          <MivraText style={styles.emoji}>{emoji}</MivraText>
          <MivraText role="heading" color={colors.figure_gray} style={styles.title}>
            {title}
          </MivraText>
          <IconButton aria-label="Close" hitSlop={10} onPress={onClose}>
            <Drawing path={marks.close} width={20} height={20} color={colors.figure_gray} />
          </IconButton>
        </View>
        <ScrollView showsVerticalScrollIndicator={false}>
          {users.map(({ id, userName, userId, createdAt }) => (
            <View key={id} style={[styles.entry, line]}>
              <MivraText color={colors.figure_gray} numberOfLines={1} style={styles.name}>
                {nameInLine(people, userId) ?? (shortName(userName ?? '', 32) || userId)}
              </MivraText>
              <MivraText Footnote color={colors.labels_secondary}>
                {new Date(createdAt).toLocaleString()}
              </MivraText>
            </View>
          ))}
        </ScrollView>
      </View>
    </View>
  );
}

/**
 * The hidden overflow cuts rows off at the card's round corners as they scroll. The head stands
 * outside the ScrollView and stays in place.
 */
const styles = StyleSheet.create({
  layer: { flex: 1, alignItems: 'center', justifyContent: 'center' },
  backdrop: { backgroundColor: 'rgba(0, 0, 0, 0.5)' },
  card: { borderRadius: 16, overflow: 'hidden' },
  head: { flexDirection: 'row', alignItems: 'center', gap: 8, padding: 16 },
  emoji: { fontSize: 24, lineHeight: 32 },
  title: { flex: 1, fontSize: 16, lineHeight: 22, fontFamily: 'Quelt-Medium' },
  entry: { paddingHorizontal: 16, paddingVertical: 12 },
  name: { fontSize: 16, lineHeight: 22, fontFamily: 'Quelt-Medium', marginBottom: 2 },
});
