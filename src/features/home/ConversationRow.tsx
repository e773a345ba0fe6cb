/*
 * Draws one conversation as a row that can be pressed, selected and swiped to either side. What it
 * shows is first derived from the conversation, its latest local message and the user; that result
 * then decides on the marks, the preview and the swipe actions. The row changes nothing itself: it
 * calls the shared actions with the conversation's id. It is memoized by a signature of its
 * content, so a new object with the same content doesn't draw it again.
 */
import { memo } from 'react';
import { StyleSheet, View } from 'react-native';
import { useMuteEnd } from '@/features/mute/use-conversation-mute';
import { MessageStatusIcon } from '@/ui/components/icons/MessageStatusIcon';
import { RTEParser } from '@/ui/components/texts/RTEParser';
import { GLYPHS, type GlyphName, QueltText, SwipeableListItem, useTheme } from '@/ui/design';
import { deriveRow, type RowContent, rowSignature } from './derive-row';
import { isInArchive } from './home-list';
import { ArchiveMark, RowFrame, rowPadding } from './RowFrame';
import type { ConversationRowActions } from './use-row-actions';

/**
 * The archive mark needs both marksArchive and a conversation that is in the archive, so a list of
 * archived conversations can leave the mark out.
 */
type Props = RowContent & { marksArchive?: boolean; actions: ConversationRowActions };

/**
 * The comparison at the end replaces React's check of each prop. A value that is newly drawn here
 * must also be covered by rowSignature, or the row keeps showing the old one. The actions are
 * compared by identity, so a new object for them in each render would draw all rows again.
 */
export const ConversationRow = memo(
  function ConversationRow({
    item,
    localLatestMessage,
    unreadCount,
    userId,
    isSearchResult,
    isSelection,
    selected,
    isOpen,
    marksArchive,
    actions,
  }: Props) {
    const { colors } = useTheme();
    const row = deriveRow(item, localLatestMessage, userId);
    // A mute can run out with time alone, while the props stay equal and memo sees no reason to
    // render. The hook sits inside the memoized component, where a state change of its own can
    // still redraw the row.
    useMuteEnd(row.mutedUntil);
    // Gives the number in the badge. 3 unread messages show 3; with none unread, isAsked counts as
    // 1, so the row still stands out; with neither it is 0 and no badge is drawn.
    const news = unreadCount || Number(row.isAsked);
    // Built once and placed in one of two spots below: before the mute action if the conversation
    // is archived, after it if not. The archived form is wider, 100 instead of 80, for its longer
    // label.
    const archive = (
      <SwipeableListItem.SwipeRightAction
        backgroundColor={colors.colors_orange}
        width={row.isArchived ? 100 : 80}
        onPress={() => actions.toggleArchive(item.id)}
      >
        <ActionFace glyph={row.isArchived ? 'unarchive-fill' : 'archive-fill'} label={row.isArchived ? 'Unarchive' : 'Archive'} />
      </SwipeableListItem.SwipeRightAction>
    );
    // The state decides which swipe actions exist. Read is left out when isAsked is set, and Pin
    // when the conversation is archived or has been left. Mute and archive are for those who
    // haven't left, and Delete needs isOver. Search results get no long press, so a selection
    // can't start from them. In the last line a typing text takes the place of the preview, and
    // with neither the line stays empty.
    return (
      <SwipeableListItem
        rowId={item.id}
        activeOpacity={0.6}
        hitSlop={{ top: 5, bottom: 5 }}
        backgroundColor={isOpen ? colors.fill_tertiary : colors.fill_primary}
        aria-current={isOpen ? 'page' : undefined}
        containerStyle={rowPadding}
        isSelection={isSelection}
        selected={selected}
        onPress={() => actions.open(item.id)}
        onPressIn={() => actions.pressIn(item.id)}
        onLongPress={isSearchResult ? undefined : () => actions.longPress(item.id)}
        onSelectChange={() => actions.mark(item.id)}
      >
        <SwipeableListItem.SwipeLeftActions>
          {!row.isAsked && (
            <SwipeableListItem.SwipeLeftAction backgroundColor={colors.blue} onPress={() => actions.markAsRead(item.id)}>
              <ActionFace glyph="checkmark-message-fill" label="Read" />
            </SwipeableListItem.SwipeLeftAction>
          )}
          {!row.isArchived && !row.hasLeft && (
            <SwipeableListItem.SwipeLeftAction backgroundColor={colors.gray} onPress={() => actions.togglePin(item.id)}>
              <ActionFace glyph={row.isPinned ? 'unpin-fill' : 'pin-fill'} label={row.isPinned ? 'Unpin' : 'Pin'} />
            </SwipeableListItem.SwipeLeftAction>
          )}
        </SwipeableListItem.SwipeLeftActions>

        {!row.hasLeft && (
          <SwipeableListItem.SwipeRightActions>
            {row.isArchived && archive}
            <SwipeableListItem.SwipeRightAction backgroundColor="#FF3B30" onPress={() => actions.toggleMute(item.id)}>
              <ActionFace glyph={row.isMuted ? 'bell-slash-fill' : 'bell-fill'} label={row.isMuted ? 'Unmute' : 'Mute'} />
            </SwipeableListItem.SwipeRightAction>
            {!row.isArchived && archive}
          </SwipeableListItem.SwipeRightActions>
        )}

        {row.isOver && (
          <SwipeableListItem.SwipeRightActions>
            <SwipeableListItem.SwipeRightAction backgroundColor="#FF3B30" onPress={() => actions.delete(item.id)}>
              <ActionFace glyph="trashcan-fill" label="Delete" />
            </SwipeableListItem.SwipeRightAction>
          </SwipeableListItem.SwipeRightActions>
        )}

        <SwipeableListItem.Selection />
        <RowFrame
          conversation={item}
          at={row.previewTimestamp}
          marks={
            <>
              {marksArchive && isInArchive(item, userId) && <ArchiveMark />}
              {row.isMuted && (
                <QueltText Caption1Emphasized role="img" aria-label="Muted" color={colors.figure_secondary}>
                  {GLYPHS['bell-slash-fill'].char}
                </QueltText>
              )}
              {row.isPinned && (
                <QueltText Caption1Emphasized role="img" aria-label="Pinned" color={colors.figure_secondary}>
                  {GLYPHS['pin-fill'].char}
                </QueltText>
              )}
              {news > 0 && (
                <View style={[styles.badge, { backgroundColor: colors.colors_blue }]}>
                  <QueltText FootnoteRegular aria-label={`${news} unread`} color={colors.primary_white}>
                    {news}
                  </QueltText>
                </View>
              )}
            </>
          }
        >
          {row.typingText ? (
            <QueltText SubheadItalic numberOfLines={1} color={colors.figure_secondary}>
              {row.typingText}
            </QueltText>
          ) : row.previewText ? (
            <View style={styles.preview}>
              <MessageStatusIcon status={row.lastMessageStatus} size={16} />
              <RTEParser
                SubheadRegular
                text={row.previewText}
                textColor={colors.figure_secondary}
                numberOfLines={1}
                textStyle={styles.text}
              />
            </View>
          ) : null}
        </RowFrame>
      </SwipeableListItem>
    );
  },
  (before, after) => before.actions === after.actions && rowSignature(before) === rowSignature(after),
);

/**
 * The face shared by the swipe actions. The glyph is hidden from screen readers, which would
 * otherwise read out a meaningless character before the label.
 */
function ActionFace({ glyph, label }: { glyph: GlyphName; label: string }) {
  const { colors } = useTheme();
  return (
    <View style={styles.action}>
      <QueltText BodyEmphasized aria-hidden color={colors.white}>
        {GLYPHS[glyph].char}
      </QueltText>
      <QueltText CalloutRegular color={colors.white}>
        {label}
      </QueltText>
    </View>
  );
}

/**
 * The badge's radius of 10 is more than half its height of 18, so its ends are fully round, and
 * minWidth keeps a single digit from making it narrower than it is high. The preview text may
 * shrink, so that a long one is cut off beside the status icon instead of running out of the row.
 */
const styles = StyleSheet.create({
  action: { alignItems: 'center', gap: 4 },
  preview: { flexDirection: 'row', alignItems: 'center', gap: 4 },
  text: { flexShrink: 1 },
  badge: { height: 18, minWidth: 18, borderRadius: 10, paddingHorizontal: 6, alignItems: 'center', justifyContent: 'center' },
});
