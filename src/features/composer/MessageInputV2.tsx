/*
 * Draws the input at the foot of a conversation and decides what its buttons, keys and panel do.
 * The text, attachments, edit and reply live in `composer`, the recording in `voice`; Enter, the
 * buttons and a picked GIF all end in `send`, which checks, marks mentions and then edits or
 * sends. A recording that is still ending holds a message back, and `onRecordingComplete` calls
 * `send` again through `latest`. Refs carry whatever timers and key listeners must read fresh,
 * while state decides which buttons and panels are shown.
 */
import { NavigationContext } from '@react-navigation/native';
import { memo, type Ref, useCallback, useContext, useEffect, useImperativeHandle, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { type LayoutChangeEvent, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { ChatConversation, ChatMedia } from '@/chat/chat-message';
import { isVoiceNote } from '@/chat/file-types';
import { type GroupRight, mayInGroup } from '@/chat/group-rights';
import type { GifItem, MessageInputHandle } from '@/chat/message-input-handle';
import { getConversationName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import type { RecordingResult } from '@/messaging/media/voice-recorder';
import { features } from '@/platform/basics/features';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import Animated, { useAnimatedStyle } from '@/platform/motion/motion';
import { onTap } from '@/platform/motion/on-tap';
import { onBack, onEscape } from '@/platform/screen/back';
import { changed } from '@/platform/screen/early-press';
import { keyboard } from '@/platform/screen/keyboard';
import { useKeyboardAnimation } from '@/platform/screen/keyboard-space';
import { later } from '@/ui/components/waiting/later';
import { SPACING_4, SPACING_12, SPACING_16 } from '@/ui/design';
import MessageComposer from './MessageComposer';
import { MentionSuggestions, type MentionSuggestionsHandle } from './mentions/MentionSuggestions';
import { mentionByName } from './mentions/mention-text';
import type { ComposerTextInputHandle } from './message-composer-context';
import type { PanelPlace } from './panel/EmojiList';
import { saveEmojisFromText } from './panel/recent-emojis';
import type { AttachmentSource } from './parts/pick-attachments';
import { RecordingBar } from './parts/RecordingBar';
import { useAudioRecording } from './parts/use-audio-recording';
import { useMessageComposer } from './use-message-composer';
import { useTypingSignal } from './use-typing-signal';

type Props = {
  /**
   * With null no group rule applies, and there is nobody whose name could become a mention.
   */
  conversation: ChatConversation | null;
  /** Something was written and is on its way. */
  onSend?: () => void;
  onLayout?: (event: LayoutChangeEvent) => void;
  /** Emojis stand in place of the keyboard, or no longer. */
  onEmojiPickerChange?: (isShown: boolean) => void;
  ref?: Ref<MessageInputHandle>;
};

const DOUBLE_PRESS_MS = 500;

/** Which buttons a group's rules leave. A picker of several kinds is offered for one of them; what is chosen there is checked by `refusalOf`. */
function allowedMedia(conversation: ChatConversation | null, userId: string | undefined) {
  // Outside a group nothing is restricted, and `sources` is left undefined.
  if (conversation?.type !== 'group') return { mayRecord: true, mayGif: true, mayEmbed: true };
  // Undefined if the user isn't among the participants; `mayInGroup` is then asked without a
  // member.
  const own = conversation.participants?.find((participant) => participant.userId === userId);
  const may = (right: GroupRight) => mayInGroup(conversation, own, 'canSendMedia', right);
  // The `Record` type demands an entry for each source, so a new one can't be forgotten here.
  // Somebody who may send videos but no photos keeps `video` and `media` and loses `capture`.
  const all: Record<AttachmentSource, boolean> = {
    capture: may('canSendPhotos'),
    video: may('canSendVideoMessages'),
    media: may('canSendPhotos') || may('canSendVideoMessages'),
    files: may('canSendFiles') || may('canSendMusic'),
  };
  const sources = (Object.keys(all) as AttachmentSource[]).filter((source) => all[source]);
  return { sources, mayRecord: may('canSendVoiceMessages'), mayGif: may('canSendStickersGifs'), mayEmbed: may('canEmbedLinks') };
}

const ExpressiveMediaSelector = later(() => import('./panel/ExpressiveMediaSelector').then((loaded) => loaded.ExpressiveMediaSelector));

/** Where people write in a conversation. */
export const MessageInputV2 = memo(function MessageInputV2({ conversation, onSend, onLayout, onEmojiPickerChange, ref }: Props) {
  const composer = useMessageComposer({ conversation, autoSaveDrafts: false });
  const typing = useTypingSignal();
  /** The note that is being recorded was sent before it was heard. */
  const leavesAtOnce = useRef(false);
  const voice = useAudioRecording({
    composerKey: composer.composerKey,
    onRecordingComplete(note) {
      // A finished note is first an attachment like any other, and is sent only if that was asked
      // for.
      composer.addMedia([voiceAttachment(note)]);
      const { composerKey } = composer;
      // Once the note is drawn. Whoever has gone elsewhere meanwhile finds it where they left it.
      if (leavesAtOnce.current) setTimeout(() => latest.current.composerKey === composerKey && latest.current.send());
      // The wish to leave at once holds for a single note.
      leavesAtOnce.current = false;
    },
  });
  // Kept here because the panel is unmounted when it closes. As a ref it can change with each
  // scroll without drawing the input.
  const panelPlace = useRef<PanelPlace>({ tab: 'Emoji' });
  /** grows whenever emojis were sent */
  const [refreshKey, setRefreshKey] = useState(0);
  const textInputRef = useRef<ComposerTextInputHandle>(null);
  // Empty while no mention is being typed; the list of suggestions is mounted only for a keyword.
  const [keyword, setKeyword] = useState('');
  const suggestions = useRef<MentionSuggestionsHandle>(null);
  const userId = useUser()?.id;
  const name = getConversationName(conversation, userId);
  // `allowedMedia` builds a new array on each call; the memo keeps `sources` the same from one key
  // press to the next.
  const { sources, mayRecord, mayGif, mayEmbed } = useMemo(() => allowedMedia(conversation, userId), [conversation, userId]);
  const { canSend, editContext, replyContext, handleEditMessage, sendMessage, showEmojiPicker, setShowEmojiPicker } = composer;

  /** Whoever types a whole name means somebody, also without a look at the list. */
  const markNames = (text: string) => composer.refineText(text, mentionByName(text, conversation?.participants ?? []));

  /** A GIF is sent at once, with the text and the attachments. While a message is being corrected it goes alone, and the edit stays open. */
  const send = (item?: GifItem) => {
    const gif = item && gifAttachment(item);
    // What was said just now goes along.
    if (!gif && voice.isEnding()) {
      // Nothing leaves now. When the note has joined the attachments, `onRecordingComplete` calls
      // `send` anew, and text and note go as one message.
      leavesAtOnce.current = true;
      return;
    }
    // A GIF needs no text, so `canSend` isn't asked for it. While a message is being corrected,
    // `isRefused` isn't asked either.
    if ((!gif && !canSend) || (!editContext && composer.isRefused(gif))) return;
    typing.stop();
    markNames(composer.text);
    if (editContext && !gif) return void handleEditMessage().catch((failure) => log.error('Failed to edit message:', failure));
    // The key grows only after the emojis are saved, so that the panel doesn't read the old ones.
    // The updater form counts correctly even if several savings overlap.
    if (composer.text.trim()) void saveEmojisFromText(composer.text).then(() => setRefreshKey((key) => key + 1));
    sendMessage({ gif }).catch((failure) => log.error(gif ? 'Failed to send GIF message:' : 'Failed to send message:', failure));
    // Doesn't wait for delivery, and isn't reached by a correction or a refused message.
    onSend?.();
  };

  // Each `send` knows only the values of its own render. Renewed on every render, this ref gives a
  // timer the one that sees the attachment just added.
  const latest = useRef({ composerKey: composer.composerKey, send });
  latest.current = { composerKey: composer.composerKey, send };
  // The flag is set first, because `onRecordingComplete` reads it when the recording ends.
  const sendRecording = () => {
    leavesAtOnce.current = true;
    void voice.finishRecording();
  };
  // The same button starts and stops a recording. Stopping it here takes back an earlier wish to
  // send, so the note waits among the attachments.
  const pressRecord = () => {
    leavesAtOnce.current = false;
    return voice.handlePress();
  };

  // Voice and "Send" share one place, since only one of them is wanted; but a recording may join a photo or a song that waits.
  const [hasJustSent, setJustSent] = useState(false);
  // Blanks count as nothing: with a text of two spaces and no attachment the record button is
  // still offered.
  const isEmpty = !composer.text.trim() && !composer.media.length && !composer.isWaiting;
  // During a recording this stays true whatever is typed, which hides the ordinary "Send" in
  // favour of the one that ends the recording. For a moment after sending it is false, though the
  // field is empty.
  const wantsVoice = features.media && (voice.isRecording || (mayRecord && isEmpty && !hasJustSent));
  // One photo gives both buttons; a photo and a voice note give only "Send".
  const mayJoin = features.media && mayRecord && composer.media.length > 0 && !composer.media.some(isVoiceNote);
  // Only a press on the button comes through here. Enter calls `send` directly, since no second
  // click can follow it.
  const pressSend = () => {
    setJustSent(true);
    send();
    // The button disappears with the text, and the focus with the button.
    if (!keyboard.isOnScreen) textInputRef.current?.focus();
  };
  // A further press within that time sets the same value and doesn't start the effect again, so
  // the time counts from the first press.
  useEffect(() => {
    if (!hasJustSent) return;
    // The record button takes the place of "Send": the second click of a double click mustn't start a recording.
    const timer = setTimeout(setJustSent, DOUBLE_PRESS_MS, false);
    return () => clearTimeout(timer);
  }, [hasJustSent]);

  // Its identity never changes, or each key pressed would draw all emojis anew.
  const handleEmojiSelect = useCallback((emoji: string) => textInputRef.current?.insertText(emoji), []);
  const handleDeleteCharacter = () => textInputRef.current?.deleteCharacter();
  // Without a dependency list the handle is rebuilt after each render, so `handleGifSelected` is
  // always the newest `send`. The field is a child and fills its ref first, so its methods are
  // there to be copied.
  useImperativeHandle(ref, () => ({
    ...(textInputRef.current as ComposerTextInputHandle),
    handleEmojiSelect,
    handleGifSelected: send,
    handleDeleteCharacter,
  }));
  // Runs after the first render too, so the parent also hears the initial `false`.
  useEffect(() => onEmojiPickerChange?.(showEmojiPicker), [showEmojiPicker]);
  // A layout effect, so that `changed` is called before the opened panel is painted.
  useLayoutEffect(() => (showEmojiPicker ? changed() : undefined), [showEmojiPicker]);
  const edge = useLowerEdge(showEmojiPicker);

  const navigation = useContext(NavigationContext);
  useEffect(() => {
    if (!showEmojiPicker) return;
    return onBack(() => {
      // A screen further down the stack stays mounted, perhaps with its panel open, and mustn't
      // take a press meant for the one in front. Without a navigation context the comparison fails
      // and the press is handled.
      if (navigation?.isFocused() === false) return false;
      // One press closes one thing: first the suggestions, and only the next press the panel.
      if (suggestions.current?.press('Escape')) return true;
      setShowEmojiPicker(false);
      // Where no keyboard is on the screen, the writer can type on at once; where there is one, it
      // isn't raised unasked.
      if (!keyboard.isOnScreen) textInputRef.current?.focus();
      return true;
    }, true);
  }, [showEmojiPicker, navigation]);

  const isBegun = Boolean(editContext ?? replyContext);
  // The listener below stays registered while an edit or a reply is open. Through this ref it
  // reaches the cancelling that belongs to the latest render, also when a reply has turned into an
  // edit.
  const callOff = useRef(() => {});
  callOff.current = editContext ? composer.cancelEdit : () => composer.setReplyContext(null);
  useEffect(() => {
    if (!isBegun) return;
    return onEscape(() => {
      if (navigation?.isFocused() === false) return false;
      // Escape first closes the suggestions; only without them does it call off the edit or the
      // reply.
      if (!suggestions.current?.press('Escape')) callOff.current();
      return true;
    });
  }, [isBegun, navigation]);

  return (
    <>
      <MessageComposer composer={composer} textInputRef={textInputRef} onLayout={onLayout}>
        {keyword !== '' && conversation && (
          <MentionSuggestions
            ref={suggestions}
            keyword={keyword}
            conversationId={conversation.id}
            onPick={({ id, alias }) => textInputRef.current?.insertMention({ id, name: alias })}
            onDismiss={() => setKeyword('')}
          />
        )}
        <MessageComposer.AudioPreview />
        <MessageComposer.EditPreview />
        <MessageComposer.ReplyPreview />
        <MessageComposer.MediaAttachments />
        {mayEmbed && <MessageComposer.LinkPreviews />}
        {voice.isRecording && (
          <RecordingBar
            duration={voice.recordingDuration}
            loudness={voice.loudness}
            onDiscard={() => void voice.cancelRecording().catch((failure) => log.error('Failed to discard the recording:', failure))}
          />
        )}
        <Animated.View style={[styles.row, edge]}>
          {!editContext && <MessageComposer.AddMediaButton sources={sources} onMediaSelected={composer.addPicked} style={styles.send} />}
          {/* The field may have kept the focus: then only a press tells that the keyboard comes. */}
          <View {...(keyboard.isOnScreen && onTap(() => setShowEmojiPicker(false)))} style={styles.field}>
            <MessageComposer.TextInput
              placeholder={name ? `Message ${name}` : ''}
              onTypingStart={typing.start}
              onTypingStop={typing.stop}
              onEnter={() => send()}
              onKey={(key) => suggestions.current?.press(key) ?? false}
              onFocus={() => setShowEmojiPicker(false)}
              setMentionKeyword={setKeyword}
              onEndEditing={markNames}
            />
          </View>
          <MessageComposer.GifButton showEmojiPicker={showEmojiPicker} onToggleEmojiPicker={setShowEmojiPicker} style={styles.send} />
          {editContext ? (
            <MessageComposer.EditButton onEdit={() => send()} style={styles.send} />
          ) : (
            <>
              {(wantsVoice || mayJoin) && (
                <MessageComposer.AudioButton isRecording={voice.isRecording} onPress={pressRecord} style={styles.send} />
              )}
              {voice.isRecording && <MessageComposer.SendButton disabled={false} onSend={sendRecording} style={styles.send} />}
              {!wantsVoice && <MessageComposer.SendButton onSend={pressSend} style={styles.send} />}
            </>
          )}
        </Animated.View>
      </MessageComposer>
      {showEmojiPicker && (
        <ExpressiveMediaSelector
          place={panelPlace}
          refreshKey={refreshKey}
          hasGifs={mayGif}
          onSelectEmoji={handleEmojiSelect}
          onSelectGif={send}
          onDeleteCharacter={handleDeleteCharacter}
          onDismiss={() => setShowEmojiPicker(false)}
        />
      )}
    </>
  );
});

/**
 * The note is still a file under a local path, so it enters the composer as `pending`.
 */
const voiceAttachment = ({ mediaId, originalName, filePath, mimeType, size, duration, waveform }: RecordingResult): ChatMedia => ({
  id: mediaId,
  name: originalName,
  url: filePath,
  type: mimeType,
  size,
  status: 'pending',
  metadata: { duration, waveform },
});

/**
 * The GIF already has an address of its own, hence `uploaded`. A new id tells apart two sendings
 * of the same GIF, whose own id is kept in the metadata.
 */
const gifAttachment = ({ id: tenorId, title, url, previewUrl, width, height, duration }: GifItem): ChatMedia => ({
  id: newId(),
  name: `${title || 'gif'}.gif`,
  url,
  type: 'image/gif',
  size: 0,
  status: 'uploaded',
  metadata: { isGif: true, previewUrl, width, height, tenorId, duration },
});

/** Keeps clear of the screen's lower edge, but for the time in which the keyboard covers it. */
function useLowerEdge(isCovered: boolean) {
  const { bottom } = useSafeAreaInsets();
  const { progress } = useKeyboardAnimation();
  // With an inset of 34 and the keyboard half way up, 17 is added to `SPACING_4`; fully up,
  // nothing is. An open emoji panel drops the inset at once.
  return useAnimatedStyle(
    () => ({ paddingBottom: SPACING_4 + (isCovered ? 0 : bottom * (1 - progress.get())) }),
    [bottom, progress, isCovered],
  );
}

/**
 * `flex-end` keeps the buttons beside the last line while the field grows upwards, and `minWidth:
 * 0` lets the field become narrower than its content.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'flex-end',
    gap: SPACING_12,
    paddingTop: SPACING_4,
    paddingLeft: SPACING_16,
    paddingRight: SPACING_12,
  },
  field: { flex: 1, minWidth: 0 },
  send: { marginVertical: 7 },
});
