import type { ReactNode } from 'react';
import { type ColorValue, StyleSheet, View, type ViewProps } from 'react-native';
import { getReplyPreviewText } from '@/chat/message-preview';
import { loadable } from '@/platform/basics/settings';
import { useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';
import { ProgressiveImage } from '../pictures/ProgressiveImage';
import { MessageMarkdown } from './MessageMarkdown';

type Media = { type?: string | null; url?: string | null; metadata?: unknown };
export type Quote = {
  replySenderName?: string | null;
  replyPreview?: string | null;
  replyMedia?: Media[] | null;
  replyMediaIndex?: number | null;
};

const ACCENT = '#E57A09';
const LONGEST = 144;
const MOST_LINES = 3;

/** A quote carries an address only for GIFs. Other pictures are files on the devices that have the message. */
function pictureOf({ replyMedia, replyMediaIndex }: Quote): string | undefined {
  const item = replyMedia?.[Math.max(0, replyMediaIndex ?? 0)];
  if (!item?.type?.startsWith('image')) return undefined;
  const { isGif, previewUrl } = (item.metadata ?? {}) as { isGif?: boolean; previewUrl?: string };
  return (isGif && loadable(previewUrl || item.url || '')) || undefined;
}

type Props = Pick<ViewProps, 'style'> & {
  reply: Quote;
  /** the quoted picture, where this device has it */
  picture?: ReactNode;
  /** the person's own name: their words are "You" to them */
  ownName?: string | null;
  mentionColor?: ColorValue;
};

/** What an answer shows of the message that it answers. */
export function ReplyPreview({ reply, picture: known, ownName, mentionColor, style }: Props) {
  const { colors } = useTheme();
  const { replySenderName, replyPreview, replyMedia } = reply;
  const address = pictureOf(reply);
  const picture = known ?? (address && <ProgressiveImage source={{ uri: address }} isSmall />);
  // Neither text nor media: the quoted message was deleted for everyone.
  const label = getReplyPreviewText('', replyMedia) || 'Message deleted';
  return (
    <View style={[styles.quote, style]}>
      <View style={styles.words}>
        <MivraText Subhead_strong numberOfLines={1} color={ACCENT}>
          {replySenderName && replySenderName === ownName ? 'You' : replySenderName}
        </MivraText>
        {replyPreview ? (
          <MessageMarkdown
            content={replyPreview}
            mentionColor={mentionColor}
            maxCharacterCount={LONGEST}
            numberOfLines={MOST_LINES}
            readMore={false}
          />
        ) : (
          <MivraText Subhead_strong color={colors.labels_secondary}>
            {label}
          </MivraText>
        )}
      </View>
      {picture && <View style={styles.picture}>{picture}</View>}
    </View>
  );
}

const styles = StyleSheet.create({
  quote: { flexDirection: 'row', gap: 8, borderLeftWidth: 4, borderLeftColor: ACCENT, paddingHorizontal: 8, paddingVertical: 4 },
  words: { flexShrink: 1, flexGrow: 1, minWidth: 0 },
  picture: { width: 40, height: 40, borderRadius: 4, overflow: 'hidden' },
});
