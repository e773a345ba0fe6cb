/*
 * Lets a person pick conversations and add a few words, then sends what the composer holds to all
 * of them. The caller owns the composer and the selection; this screen adds the picker, the
 * sending and the progress. With one conversation picked, that conversation is opened as soon as
 * sending has begun. With several, a progress bar replaces the composer until sending ends, then a
 * toast tells of anything not yet delivered and the screen goes back.
 */
import { useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { ChatConversation } from '@/chat/chat-message';
import { getConversationName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import MessageComposer from '@/features/composer/MessageComposer';
import type { MessageComposerApi } from '@/features/composer/message-composer-api';
import type { SendProgress } from '@/features/composer/send-to-each';
import { openConversation } from '@/navigation/open-conversation';
import { log } from '@/platform/basics/log';
import { KeyboardAvoidingView } from '@/platform/screen/keyboard-space';
import { COLUMN } from '@/platform/screen/screen-size';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { useOverlay } from '@/ui/components/overlay/overlay';
import { QueltText, SPACING_4, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { ConversationPicker } from './ConversationPicker';

type Props = {
  title: string;
  subtitle?: string;
  /**
   * Has to be made for the same conversations as `selected`, since `send` counts those but leaves
   * the sending to the composer.
   */
  composer: MessageComposerApi;
  selected: ChatConversation[];
  onSelect: (conversations: ChatConversation[]) => void;
  excludeConversationId?: string;
  /** Something that is to be sent isn't ready yet. */
  isPreparing?: boolean;
};

/** Picks conversations for something that is there already, takes a few words along, and sends it to all of them. */
export function SendToMany({ title, subtitle, composer, selected, onSelect, excludeConversationId, isPreparing = false }: Props) {
  const { bottom } = useSafeAreaInsets();
  const userId = useUser()?.id;
  const { showOverlay } = useOverlay();
  const goBack = useGoBack();
  // Stays undefined for a single conversation. Once set it isn't cleared, so the composer doesn't
  // come back before the screen is left.
  const [progress, setProgress] = useState<SendProgress>();
  const canSend = composer.canSend && !isPreparing && !composer.isWaiting;
  // A ref and not state, because `send` reads it after an await, when the values of its own render
  // are old.
  const isLeft = useRef(false);
  useEffect(
    () => () => {
      isLeft.current = true;
    },
    [],
  );

  /** A location leaves no trace on this screen, so a toast says that it was sent. */
  const tellOfPlace = () => {
    // With three picked the toast says "3 conversations", with one it gives the name. The null
    // stands in when nothing is picked.
    const [first = null, ...others] = selected;
    const whom = others.length ? `${selected.length} conversations` : getConversationName(first, userId);
    showOverlay({ type: 'toast', variant: 'info', position: 'bottom', message: `Your location is on its way to ${whom}.` });
  };

  async function send() {
    // The Enter key calls this too, and a disabled button doesn't hold that back, so the condition
    // is checked again. A set `progress` stops a second round while one is running.
    if (!canSend || progress || composer.isRefused()) return;
    // Waits for attachments that are still being read; with the screen left, nothing is sent.
    if (composer.isTakingIn && (!(await composer.untilTakenIn()) || isLeft.current)) return;
    // `others` tells the two ways apart from here on: it is empty for one conversation and has two
    // entries when three are picked.
    const [first, ...others] = selected;
    // Holds the newest counts for the toast. The `progress` seen in this call remains what it was
    // when the call began, so it can't serve for that.
    let last: SendProgress = { count: selected.length, sent: 0, waiting: 0, failed: 0 };
    if (others.length) setProgress(last);
    // Not awaited at once, so that a single conversation can open while its message is still on
    // its way.
    const sending = composer.sendMessage({
      onProgress(next) {
        last = next;
        if (others.length) setProgress(next);
      },
    });
    // A single conversation is opened: it shows the progress itself.
    if (first && !others.length) openConversation(first.id);
    // A failure is logged and goes no further, so with several conversations the closing toast and
    // the way back still follow, with the last counts reported.
    await sending.catch((failure) => log.error('Failed to send message:', failure));
    if (!others.length) return;
    if (last.failed) log.warn('Some messages failed to send, but continuing...');
    // When nothing failed and nothing waits there is no sentence, and the screen goes back without
    // a toast.
    const sentence = sentenceFor(last);
    if (sentence) showOverlay({ type: 'toast', variant: last.failed ? 'error' : 'info', position: 'bottom', message: sentence });
    goBack();
  }

  return (
    <ScreenFrame title={title} subtitle={subtitle}>
      <KeyboardAvoidingView behavior="padding" style={styles.screen}>
        <ConversationPicker
          selectedConversations={selected}
          onSelectConversations={onSelect}
          excludeConversationId={excludeConversationId}
        />
        {progress ? (
          <Progress {...progress} />
        ) : (
          <MessageComposer composer={composer}>
            <MessageComposer.LinkPreviews />
            <MessageComposer.AudioPreview />
            <MessageComposer.MediaAttachments />
            <View style={[styles.row, { paddingBottom: bottom + SPACING_4 }]}>
              <MessageComposer.AddMediaButton onMediaSelected={composer.addPicked} onPlaceSent={tellOfPlace} style={styles.button} />
              <View style={styles.field}>
                <MessageComposer.TextInput
                  placeholder={selected.length ? 'Add a message' : 'Select conversations to share'}
                  onEnter={() => void send()}
                />
              </View>
              <MessageComposer.SendButton disabled={!canSend} onSend={() => void send()} style={styles.button} />
            </View>
          </MessageComposer>
        )}
      </KeyboardAvoidingView>
    </ScreenFrame>
  );
}

/** What a person should know who sees none of the conversations now. */
function sentenceFor({ count, waiting, failed }: SendProgress): string | undefined {
  // Failures come first, as they need a person to act. With 5 conversations, 1 failed and 2
  // waiting, it reads "Not sent to 1 of 5 conversations" and the waiting ones go unmentioned.
  if (failed) return `Not sent to ${failed} of ${count} conversations. Open them to try again.`;
  return waiting ? `${waiting} of ${count} conversations get it as soon as they can be reached.` : undefined;
}

/**
 * Shown for two or more conversations only, so `count` isn't zero in the division below.
 */
function Progress({ count, sent, waiting, failed }: SendProgress) {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  // Counts what is settled, not what has arrived. With 2 sent, 1 waiting and 1 failed of 4, the
  // bar is full while the text says "Sent to 2 of 4 conversations".
  const done = sent + waiting + failed;
  return (
    <View style={[styles.progress, { paddingBottom: bottom + SPACING_16 }]}>
      <QueltText SubheadRegular role="status">{`Sent to ${sent} of ${count} conversations`}</QueltText>
      <View
        role="progressbar"
        aria-label="Sending"
        aria-valuemin={0}
        aria-valuemax={count}
        aria-valuenow={done}
        style={[styles.track, { backgroundColor: colors.fill_tertiary }]}
      >
        <View style={[styles.bar, { width: `${(done / count) * 100}%`, backgroundColor: colors.primary_accent_blue }]} />
      </View>
      <QueltText FootnoteRegular color={colors.figure_secondary}>
        You can go back. It is sent all the same.
      </QueltText>
    </View>
  );
}

/**
 * The track clips its bar, which keeps the rounded ends at any width. The field may shrink to
 * nothing, so long text can't push the buttons out of the row.
 */
const styles = StyleSheet.create({
  screen: { flex: 1 },
  row: { flexDirection: 'row', alignItems: 'flex-end', gap: SPACING_12, paddingTop: SPACING_4, paddingHorizontal: SPACING_16 },
  field: { flex: 1, minWidth: 0 },
  button: { marginVertical: 7 },
  progress: { ...COLUMN, padding: SPACING_16, gap: SPACING_8 },
  track: { height: 6, borderRadius: 3, overflow: 'hidden' },
  bar: { height: 6, borderRadius: 3 },
});
