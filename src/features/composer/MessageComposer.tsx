/*
 * Joins the parts of a message composer under one name. The provider puts `composer` and the
 * field's ref into a context, the container draws the frame around the children, and
 * `MessageComposer` nests the two. A caller picks the parts it wants from the default export and
 * passes them as children, so no props have to be threaded through to them.
 */
import { type ReactNode, type RefObject, useMemo } from 'react';
import { type LayoutChangeEvent, StyleSheet } from 'react-native';
import { BarsWaveform } from '@/features/media/BarsWaveform';
import { KeepsFocus } from '@/platform/focus/keeps-focus';
import { COLUMN } from '@/platform/screen/screen-size';
import { later } from '@/ui/components/waiting/later';
import { SPACING_8, useTheme } from '@/ui/design';
import type { MessageComposerApi } from './message-composer-api';
import { type ComposerTextInputHandle, MessageComposerContext } from './message-composer-context';
import { MessageComposerEditPreview, MessageComposerReplyPreview } from './parts/ComposerBanner';
import { MessageComposerAddMediaButton } from './parts/MessageComposerAddMediaButton';
import { MessageComposerGifButton } from './parts/MessageComposerGifButton';
import { MessageComposerLinkPreviews } from './parts/MessageComposerLinkPreviews';
import { MessageComposerMediaAttachments } from './parts/MessageComposerMediaAttachments';
import { MessageComposerEditButton, MessageComposerSendButton } from './parts/MessageComposerSendButton';
import { MessageComposerSpacer } from './parts/MessageComposerSpacer';
import { MessageComposerTextInput } from './parts/MessageComposerTextInput';
import { MessageComposerAudioButton, MessageComposerAudioPreview, MessageComposerRecordingTimer } from './parts/voice-controls';
import { useCardLook } from './use-card-look';

type ProviderProps = {
  composer: MessageComposerApi;
  /**
   * The owner creates this ref and the text field fills it; through it the owner can move the
   * focus or write at the cursor.
   */
  textInputRef?: RefObject<ComposerTextInputHandle | null>;
  children: ReactNode;
};
type ContainerProps = { onLayout?: (event: LayoutChangeEvent) => void; children: ReactNode };

function MessageComposerProvider({ composer, textInputRef, children }: ProviderProps) {
  // A fresh object on each render would make all readers of the context render again, even with
  // the same composer and ref.
  const value = useMemo(() => ({ composer, textInputRef }), [composer, textInputRef]);
  return <MessageComposerContext value={value}>{children}</MessageComposerContext>;
}

function MessageComposerContainer({ onLayout, children }: ContainerProps) {
  const { colors } = useTheme();
  // `useCardLook()` is a hook although it stands in a style list, so it must stay unconditional.
  // It comes last, so what it sets wins over the frame and the background colour.
  return (
    <KeepsFocus onLayout={onLayout} style={[styles.frame, { backgroundColor: colors.fill_secondary }, useCardLook()]}>
      {children}
    </KeepsFocus>
  );
}

/**
 * The dynamic `import()` keeps `./attaching` out of this module's static imports; `then` takes the
 * one component out of the loaded module.
 */
const MessageComposerLocationButton = later(() => import('./attaching').then((loaded) => loaded.MessageComposerLocationButton));

/** A composer of parts that find each other: each reads and drives the `composer` that is given here. */
function MessageComposer({ composer, textInputRef, ...container }: ProviderProps & ContainerProps) {
  // `container` is what remains of the props, `onLayout` and `children`, so the children end up
  // below the provider and can read its context.
  return (
    <MessageComposerProvider composer={composer} textInputRef={textInputRef}>
      <MessageComposerContainer {...container} />
    </MessageComposerProvider>
  );
}

/**
 * `Object.assign` changes the function itself and returns it, so a single import serves both as
 * `<MessageComposer>` and as `<MessageComposer.TextInput>`.
 */
export default Object.assign(MessageComposer, {
  Provider: MessageComposerProvider,
  Container: MessageComposerContainer,
  TextInput: MessageComposerTextInput,
  ReplyPreview: MessageComposerReplyPreview,
  EditPreview: MessageComposerEditPreview,
  SendButton: MessageComposerSendButton,
  EditButton: MessageComposerEditButton,
  MediaAttachments: MessageComposerMediaAttachments,
  LinkPreviews: MessageComposerLinkPreviews,
  GifButton: MessageComposerGifButton,
  AddMediaButton: MessageComposerAddMediaButton,
  LocationButton: MessageComposerLocationButton,
  AudioButton: MessageComposerAudioButton,
  RecordingTimer: MessageComposerRecordingTimer,
  AudioPreview: MessageComposerAudioPreview,
  Spacer: MessageComposerSpacer,
  Waveform: BarsWaveform,
});

/**
 * It may stand below the components because they read it only when they render, after the module
 * has run.
 */
const styles = StyleSheet.create({
  // As wide as the messages above it.
  // Beside a keyboard there may be no room for all of it: then what stands above the field gives way.
  frame: { ...COLUMN, flexShrink: 1, borderTopLeftRadius: 16, borderTopRightRadius: 16, gap: SPACING_8 },
});
