import { memo } from 'react';
import { StyleSheet, View } from 'react-native';
import { MessageStatusIcon } from '@/ui/components/MessageStatusIcon';
import { RTEParser } from '@/ui/components/RTEParser';
import { GLYPHS, type GlyphName, IconComponent, icons, QueltText, SwipeableListItem, useTheme } from '@/ui/design';
import { deriveRow, type RowContent, rowSignature } from './derive-row';
import { RowFrame, rowPadding } from './RowFrame';
import type { ConversationRowActions } from './use-row-actions';

type Props = RowContent & { actions: ConversationRowActions };

export const ConversationRow = memo(
  function ConversationRow({ item, localLatestMessage, unreadCount, userId, isSearchResult, isSelection, selected, actions }: Props) {
    const { colors } = useTheme();
    const row = deriveRow(item, localLatestMessage, userId);
    return (
      <SwipeableListItem
        rowId={item.id}
        activeOpacity={0.6}
        hitSlop={{ top: 5, bottom: 5 }}
        backgroundColor={colors.fill_primary}
        containerStyle={rowPadding}
        isSelection={isSelection}
        selected={selected}
        onPress={() => actions.open(item.id)}
        onPressIn={() => actions.pressIn(item.id)}
        onLongPress={isSearchResult ? undefined : () => actions.longPress()}
      >
        <SwipeableListItem.SwipeLeftActions>
          <SwipeableListItem.SwipeLeftAction backgroundColor={colors.blue} onPress={() => actions.markAsRead(item.id)}>
            <ActionFace glyph="checkmark-message-fill" label="Read" />
          </SwipeableListItem.SwipeLeftAction>
          <SwipeableListItem.SwipeLeftAction backgroundColor={colors.gray} onPress={() => actions.togglePin(item.id)}>
            <ActionFace glyph={row.isPinned ? 'unpin-fill' : 'pin-fill'} label={row.isPinned ? 'Unpin' : 'Pin'} />
          </SwipeableListItem.SwipeLeftAction>
        </SwipeableListItem.SwipeLeftActions>

        {isSelection && (
          <View style={styles.selection}>
            <IconComponent name={selected ? icons.selected : icons.unselected} size={22} color={colors.red} />
          </View>
        )}
        <RowFrame
          conversation={item}
          at={row.previewTimestamp}
          marks={
            <>
              {row.isPinned && (
                <QueltText Caption1Emphasized role="img" aria-label="Pinned" color={colors.figure_secondary}>
                  {GLYPHS['pin-fill'].char}
                </QueltText>
              )}
              {unreadCount > 0 && (
                <View style={[styles.badge, { backgroundColor: colors.colors_blue }]}>
                  <QueltText FootnoteRegular aria-label={`${unreadCount} unread`} color={colors.primary_white}>
                    {unreadCount}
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

const styles = StyleSheet.create({
  action: { alignItems: 'center', gap: 4 },
  selection: { height: 56, justifyContent: 'center', marginRight: 12 },
  preview: { flexDirection: 'row', alignItems: 'center', gap: 4 },
  text: { flexShrink: 1 },
  badge: { height: 18, minWidth: 18, borderRadius: 10, paddingHorizontal: 6, alignItems: 'center', justifyContent: 'center' },
});
