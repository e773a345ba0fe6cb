import { useEffect, useMemo, useRef, useState } from 'react';
import { createStore, useStore } from 'zustand';
import { type ChatConversation, type ChatMedia, MOST_ATTACHMENTS } from '@/chat/chat-message';
import { endEdit, startEdit, watchField } from '@/chat/editing';
import type { ForwardContext } from '@/chat/forward-context';
import { refusalOf } from '@/chat/group-rights';
import type { SpecialKind } from '@/chat/message-kinds';
import { EMPTY_ARRAY } from '@/chat/store/chat-state';
import { useChatStore, useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { createComposerKey, getComposerDisplayName, NEW_SHARE_KEY, normalizeConversationInput } from '@/chat/store/composer-keys';
import { useOwnDevice } from '@/device/device-provider';
import { LARGEST_MB } from '@/messaging/media/media-processing';
import { removeUnsent } from '@/messaging/media/unsent-files';
import { useMessageService } from '@/messaging/use-message-service';
import type { ShareItem } from '@/navigation/share-items';
import { newId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import type { MessageComposerApi } from './message-composer-api';
import { placeMessage, type Special, sendToEach } from './send-to-each';
import { addMade, hasAll, isTakingIn, takeIn, takingIn } from './taking-in';
import { contentsOf, type Extras, isTooLong, takeOut } from './taking-out';
import { useLinkPreviews } from './use-link-previews';

const DRAFT_PAUSE_MS = 1000;
const NOT_ALLOWED = 'Not allowed in this group';

type Options = {
  /** the one conversation that is written to */
  conversation?: ChatConversation | null;
  /** or the ones that were picked, in the order of sending */
  conversations?: ChatConversation[];
  /**
   * In "single" the words belong to the conversation, and nothing can be written while there is none. Otherwise they belong to the screen,
   * whoever is picked there, and the picked conversations keep their own drafts.
   */
  mode?: 'single' | 'multi' | 'forward';
  /** a message that goes out again, before what is written */
  initialData?: { forwardContext?: ForwardContext | null };
  /** what another app has shared */
  initialSharedData?: ShareItem[];
  /** Whether the text is also kept as a draft, for whoever asks the chat store for it. */
  autoSaveDrafts?: boolean;
};

/** What a person writes to one conversation or several. It outlives the screen on which it was written. */
export function useMessageComposer(options: Options): MessageComposerApi {
  const { conversation, conversations, mode = 'single', initialData, initialSharedData, autoSaveDrafts = true } = options;
  const store = useChatStoreApi();
  const served = useMemo(() => normalizeConversationInput(conversation, conversations), [conversation, conversations]);
  const [ownKey] = useState(() => `${NEW_SHARE_KEY}:${newId()}`);
  const composerKey = mode !== 'single' ? ownKey : createComposerKey(served);
  const text = useChatStore((state) => state.composerTexts[composerKey] ?? '');
  const media: ChatMedia[] = useChatStore((state) => state.composerMedia[composerKey] ?? EMPTY_ARRAY);
  const forwardContext = useChatStore((state) => state.composerForwardContext[composerKey] ?? null);
  const replyContext = useChatStore((state) => state.composerReplyContext[composerKey] ?? null);
  const editContext = useChatStore((state) => state.composerEditContext[composerKey] ?? null);
  const { sendMessage, editMessage, retryMessage, retryPendingMessages } = useMessageService();
  // False until somebody is signed in and the database is open: nothing could take the message.
  const isReady = useOwnDevice() !== null;
  const linkPreviews = useLinkPreviews(composerKey, text);
  const userId = useUser()?.id;

  const hasUnfinished = useStore(takingIn, (files) => media.some(({ id }) => files[id]));
  const [extras] = useState(() => createStore<Extras>(() => ({ location: null, sharedData: null })));
  const { location, waitsFor } = useStore(extras);
  const isWaiting = waitsFor === composerKey;
  const composer = { store, key: composerKey, extras, conversations: served };
  const [isPreparing, setPreparing] = useState(Boolean(initialSharedData?.length));
  const [isSending, setSending] = useState(false);
  const [showEmojiPicker, setShowEmojiPicker] = useState(false);
  const [messageInputHeight, setMessageInputHeight] = useState(0);

  // What was to be shared or forwarded and wasn't sent is gone with its screen.
  useEffect(() => {
    if (mode === 'single') return;
    return () => {
      const { getComposerMedia, clearComposerState } = store.getState();
      for (const item of getComposerMedia(ownKey)) void removeUnsent(item);
      clearComposerState(ownKey);
    };
  }, [store, mode, ownKey]);

  const begun = useRef('');
  useEffect(() => {
    if (!composerKey || !initialData || begun.current === composerKey) return;
    begun.current = composerKey;
    store.getState().setComposerForwardContext(composerKey, initialData.forwardContext ?? null);
  }, [store, composerKey, initialData]);

  // The composer is the screen's own, whoever is picked while files are being taken over.
  useEffect(() => {
    if (initialSharedData?.length)
      addSharedData(initialSharedData)
        .catch((failure) => {
          log.error('Failed to process initial shared data:', failure);
          alerts.show("Couldn't take what was shared", 'Please share it again.');
        })
        .finally(() => setPreparing(false));
  }, [initialSharedData]);

  useEffect(() => {
    if (!autoSaveDrafts || !composerKey || !text.trim()) return;
    const timer = setTimeout(() => store.getState().setComposerDraft(composerKey, text), DRAFT_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [store, composerKey, text, autoSaveDrafts]);

  /** Waits for the chosen files, and tells whether the message can leave now: not without room for one, nor if an edit was begun meanwhile. */
  const untilTakenIn = async () => {
    if (extras.getState().waitsFor === composerKey) return false;
    extras.setState({ waitsFor: composerKey });
    const isHere = await hasAll(composer);
    extras.setState({ waitsFor: undefined });
    return isHere && !store.getState().getComposerEditContext(composerKey);
  };

  async function addSharedData(items: ShareItem[]) {
    if (!composerKey) return;
    const { mergeSharedDataMetadata, processSharedDataToMedia, processSharedDataToText } = await import('./attaching');
    extras.setState(({ sharedData }) => ({ sharedData: mergeSharedDataMetadata(sharedData, items) }));
    const shared = processSharedDataToText(items);
    const words = store.getState().getComposerText(composerKey).trim();
    if (shared) store.getState().setComposerText(composerKey, words ? `${words}\n\n${shared}` : shared);
    const { media, refused, tooLarge } = await processSharedDataToMedia(items);
    addMade(composer, media);
    const complaints = [
      ...(refused.length ? [`These files can't be read: ${refused.join(', ')}`] : []),
      ...(tooLarge.length ? [`No file may be larger than ${LARGEST_MB} MB. These are: ${tooLarge.join(', ')}`] : []),
    ];
    if (complaints.length) alerts.show("Couldn't take everything", complaints.join('\n\n'));
  }

  const isRefused = (items: ChatMedia[], special?: SpecialKind) => {
    const complaint = refusalOf(served, userId, items, special);
    if (complaint) alerts.show(NOT_ALLOWED, complaint);
    return complaint !== undefined;
  };

  const whileSending = async <Result>(work: Promise<Result>) => {
    setSending(true);
    return work.finally(() => setSending(false));
  };

  const sendSpecial = async (special: Special) => {
    if (!composerKey) throw new Error('Cannot send: invalid composer key');
    if (isRefused([], special.type)) return false;
    const { getComposerReplyContext, setComposerReplyContext } = store.getState();
    const replyInfo = getComposerReplyContext(composerKey);
    await whileSending(sendToEach({ composerKey, conversations: served, text: '', special, replyInfo }, sendMessage));
    if (replyInfo && getComposerReplyContext(composerKey) === replyInfo) setComposerReplyContext(composerKey, null);
    return true;
  };

  return {
    text,
    setText: (next) => store.getState().setComposerText(composerKey, next),
    refineText(before, after) {
      const { getComposerText, setComposerText } = store.getState();
      if (before !== after && getComposerText(composerKey) === before) setComposerText(composerKey, after);
    },
    media,
    // Whether all of it may be sent is asked when it is sent. The rules may be others by then, and nothing that was chosen or recorded is lost.
    addMedia: (items) => addMade(composer, items),
    removeMedia(id) {
      const removed = store
        .getState()
        .getComposerMedia(composerKey)
        .filter((item) => item.id === id);
      store.getState().removeComposerMediaItem(composerKey, id);
      for (const item of removed) void removeUnsent(item);
    },
    addPicked: ({ files, refusal }) => takeIn(composer, files, refusal),
    isTakingIn: hasUnfinished,
    isWaiting,
    untilTakenIn,
    location,
    setLocation: (place) => extras.setState({ location: place }),
    addSharedData,
    isPreparing,
    composerKey,
    conversationCount: served.length,
    displayName: getComposerDisplayName(composerKey, served),
    isMultiConversation: served.length > 1,
    canSend:
      isReady && served.length > 0 && (text.trim() !== '' || (media.length > 0 && !editContext) || Boolean(location || forwardContext)),
    isRefused: (gif) => isRefused([...(gif ? [gif] : []), ...media, ...(forwardContext?.media ?? [])]),
    forwardContext,
    replyContext,
    setReplyContext: (context) => store.getState().setComposerReplyContext(composerKey, context),
    editContext,
    setEditMode: (message) => startEdit(store, composerKey, message),
    cancelEdit: () => endEdit(store, composerKey),
    async handleEditMessage() {
      const { getComposerText, getComposerEditContext } = store.getState();
      const context = getComposerEditContext(composerKey);
      if (!context) throw new Error('Cannot edit: no edit context');
      const { messageId, originalContent } = context;
      const words = getComposerText(composerKey).trim();
      if (!words) throw new Error('Cannot edit: message content cannot be empty');
      if (isTooLong(words)) return;
      endEdit(store, composerKey);
      // It may have been corrected on another device meanwhile.
      const corrected = () => store.getState().messages[composerKey]?.find(({ id }) => id === messageId);
      const content = corrected()?.content ?? originalContent;
      if (words === content) return;
      const isHere = corrected() !== undefined;
      const isLeftAlone = watchField(store, composerKey);
      const outcome = await whileSending(editMessage(messageId, words));
      // Whoever writes something else by now isn't interrupted, and what is gone can't be corrected.
      const isGone = corrected()?.deletedAt || (isHere && !corrected());
      if (isLeftAlone() && outcome === 'refused' && !isGone)
        startEdit(store, composerKey, { id: messageId, content: originalContent }, words);
    },
    async sendMessage({ gif, onProgress } = {}) {
      if (!composerKey) throw new Error('Cannot send: invalid composer key');
      if (gif && (store.getState().getComposerEditContext(composerKey) || media.length >= MOST_ATTACHMENTS))
        return sendToEach({ composerKey, conversations: served, text: '', media: [gif] }, sendMessage, onProgress);
      if (isTakingIn(composer) && !(await untilTakenIn())) return;
      const taken = takeOut(composer, gif);
      if (taken) await sendToEach(taken, sendMessage, onProgress);
    },
    sendSpecial,
    sendLocationMessage: (place, locationType) => sendSpecial(placeMessage(place, locationType)),
    sendToMultipleConversations: (words) => sendToEach({ ...contentsOf(composer), text: words.trim(), replyInfo: null }, sendMessage),
    isSending,
    linkPreviews,
    clearAll() {
      extras.setState({ location: null, sharedData: null });
      if (composerKey) store.getState().clearComposerState(composerKey);
    },
    retryMessage,
    retryPendingMessages,
    showEmojiPicker,
    setShowEmojiPicker,
    toggleEmojiPicker: () => setShowEmojiPicker((isShown) => !isShown),
    messageInputHeight,
    setMessageInputHeight,
  };
}
