/*
 * Draws the links of a conversation as rows that open the website when pressed. The caller loads
 * the links and passes them in, while each row takes the conversation from the context, because it
 * needs it to name the sender. A note stands in for the list while there is nothing to draw.
 */
import { StyleSheet, View } from 'react-native';
import { getParticipantName } from '@/chat/people-names';
import type { useConversationLinksQuery } from '@/data/conversations/conversation-queries';
import { openWebsite } from '@/platform/system/open-website';
import { Avatar } from '@/ui/components/pictures/Avatar';
import { ConversationBaseButton, placeAmong } from '@/ui/components/rows/ConversationBaseButton';
import { GLYPHS, QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { useConversationInfoContext } from './conversation-info-context';
import { TabNote } from './TabNote';

/**
 * Derived from the query's result, so that it follows what the query returns. `NonNullable` drops
 * the undefined that `data` can be, and `[number]` takes one element of the array.
 */
type Link = NonNullable<ReturnType<typeof useConversationLinksQuery>['data']>[number];

/** The addresses that people have sent each other. */
export function Links({ links, isLoading }: { links: Link[]; isLoading: boolean }) {
  // One note serves both cases; `isLoading` tells it whether the links are still on their way or
  // there are none.
  if (isLoading || !links.length) return <TabNote text="No links shared yet" isLoading={isLoading} />;
  return (
    <View role="list" style={styles.list}>
      {links.map((link, at) => (
        <LinkRow key={link.id} link={link} index={placeAmong(at, links.length)} />
      ))}
    </View>
  );
}

/**
 * Each part has its own way of being absent: without a title the address is shown, without a
 * picture the chain glyph, and without a description that line is left out.
 */
function LinkRow({ link: { url, title, description, imageUrl, createdAt, message }, index }: { link: Link; index?: number }) {
  const { colors } = useTheme();
  const { conversation } = useConversationInfoContext();
  const day = new Date(createdAt ?? '').toLocaleDateString();
  // A link can come without its message. The last line then holds only the day, without a name and
  // the dot that parts them.
  const sender = message ? `${getParticipantName(conversation, message.senderId)} · ` : '';
  return (
    <ConversationBaseButton
      role="link"
      index={index}
      onPress={() => openWebsite(url)}
      leftContent={
        <Avatar
          source={imageUrl ? { uri: imageUrl } : undefined}
          initial={GLYPHS['chain-link'].char}
          isBorderless
          backgroundColor={colors.fills_primary}
          size={44}
        />
      }
      style={[styles.row, { backgroundColor: colors.background_grouped_secondary }]}
    >
      <QueltText BodyRegular numberOfLines={1}>
        {title || url}
      </QueltText>
      {Boolean(description) && (
        <QueltText FootnoteRegular numberOfLines={2} color={colors.figure_secondary}>
          {description}
        </QueltText>
      )}
      <QueltText FootnoteRegular numberOfLines={1} color={colors.figure_secondary}>
        {`${sender}${day}`}
      </QueltText>
    </ConversationBaseButton>
  );
}

const styles = StyleSheet.create({
  list: { gap: 1 },
  row: { gap: SPACING_12, paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 },
});
