/*
 * Draws the strip above the field while a message is being answered or corrected. Both exported
 * previews read their state from the composer context and put a ReplyPreview into the shared
 * Banner, whose button clears that state before it settles the focus. An edit hides the answer
 * strip without clearing the reply context, so the answer comes back when the edit ends.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { kindOf } from '@/chat/message-kinds';
import type { ComposerReplyContext } from '@/chat/store/chat-state';
import { useChatStore, useUser } from '@/chat/store/chat-store';
import { useQuotedMessage, useQuotedPicture } from '@/features/media/use-quoted-picture';
import { keyboard } from '@/platform/screen/keyboard';
import { marks } from '@/ui/components/icons/drawings';
import { IconButton } from '@/ui/components/icons/IconButton';
import { ReplyPreview } from '@/ui/components/texts/ReplyPreview';
import { useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { useMessageComposerContext } from '../message-composer-context';

/** Says above the field what the next words are for. */
function Banner({ label, onClose, children }: { label: string; onClose: () => void; children: ReactNode }) {
  const { textInputRef } = useMessageComposerContext();
  const { colors } = useTheme();
  const close = () => {
    // The state goes first and the focus moves after it. The ref may be missing or empty, and then
    // only the state changes.
    onClose();
    // The button disappears, and the focus with it. With real keys the person goes on writing in the field.
    if (keyboard.isOnScreen) textInputRef?.current?.blur();
    else textInputRef?.current?.focus();
  };
  return (
    <View role="group" aria-label={label} style={[styles.banner, { backgroundColor: colors.fill_tertiary }]}>
      <View style={styles.content}>{children}</View>
      <IconButton aria-label={`${label}: cancel`} hitSlop={8} onPress={close} style={styles.close}>
        <Drawing path={marks.close} width={20} height={20} color={colors.figure_gray} />
      </IconButton>
    </View>
  );
}

/**
 * Only decides whether there is an answer to show. The hooks that look up the quoted message sit
 * in Answer, so they run only while it is drawn.
 */
export function MessageComposerReplyPreview() {
  const { replyContext, editContext } = useMessageComposerContext().composer;
  // While a message is being corrected, the answer is set aside together with its text.
  return replyContext && !editContext && <Answer replyContext={replyContext} />;
}

function Answer({ replyContext }: { replyContext: ComposerReplyContext }) {
  const { composerKey, setReplyContext } = useMessageComposerContext().composer;
  const ownName = useUser()?.alias;
  const { replyToMessageId, replySenderName, replyMediaIndex } = replyContext;
  const quoted = useQuotedMessage(composerKey, replyToMessageId);
  const picture = useQuotedPicture(quoted, replyMediaIndex);
  // It may be corrected or deleted while the answer is being written.
  const isGone = quoted === 'deleted' || quoted?.deletedAt;
  // Falsy while the quoted message isn't at hand. Spreading that adds nothing, so the preview kept
  // in replyContext shows. Otherwise this one is spread last and wins: a stored "Helo" gives way
  // to "Hello" once the message has been corrected.
  const now = quoted && quoted !== 'deleted' && { replyPreview: kindOf(quoted.type).quote(quoted) };
  return (
    <Banner label="Answer" onClose={() => setReplyContext(null)}>
      <ReplyPreview reply={isGone ? { replySenderName } : { ...replyContext, ...now }} picture={picture} ownName={ownName} />
    </Banner>
  );
}

export function MessageComposerEditPreview() {
  const { composer } = useMessageComposerContext();
  const { composerKey, editContext, cancelEdit } = composer;
  // Stands before the early return because hooks must run on every render. It gives undefined when
  // the conversation has no messages in the store or none has this id, and the preview then shows
  // the text alone.
  const media = useChatStore((state) => state.messages[composerKey]?.find(({ id }) => id === editContext?.messageId)?.media);
  if (!editContext) return null;
  return (
    <Banner label="Editing message" onClose={cancelEdit}>
      <ReplyPreview reply={{ replySenderName: 'Editing message', replyPreview: editContext.originalContent, replyMedia: media }} />
    </Banner>
  );
}

const styles = StyleSheet.create({
  banner: {
    flexShrink: 1,
    flexDirection: 'row',
    alignItems: 'center',
    borderRadius: 10,
    overflow: 'hidden',
    marginHorizontal: 12,
    marginTop: 8,
  },
  content: { flex: 1, minWidth: 0, alignSelf: 'flex-start' },
  close: { width: 36, height: 36, marginRight: 4 },
});
