import { useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { type ChatConversation, type ChatMedia, type ChatMessage, LONGEST_TEXT, MOST_ATTACHMENTS } from '@/chat/chat-message';
import { endEdit, startEdit } from '@/chat/editing';
import type { ForwardContext } from '@/chat/forward-context';
import { refusalOf } from '@/chat/group-rights';
import { type ComposerEditContext, type ComposerLinkPreview, type ComposerReplyContext, EMPTY_ARRAY } from '@/chat/store/chat-state';
import { useChatStore, useChatStoreApi, useUser } from '@/chat/store/chat-store';
import { getComposerDisplayName, NEW_SHARE_KEY, normalizeConversationInput } from '@/chat/store/composer-keys';
import { removeUnsent } from '@/messaging/media/unsent-files';
import type { LocationData } from '@/messaging/places/location-service';
import { useMessageService } from '@/messaging/use-message-service';
import { newId } from '@/platform/basics/ids';
import { alerts } from '@/platform/system/alerts';
import { useDeviceListener } from '@/realtime/channels-provider';
import type { Picked } from './parts/pick-attachments';
import { type SendProgress, sendToEach } from './send-to-each';
import { addMade, hasAll, isTakingIn, takeIn, takingIn } from './taking-in';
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
  forwardContext?: ForwardContext | null;
  /** stored with each message */
  messageMetadata?: Record<string, unknown>;
  autoSaveDrafts?: boolean;
};

type SendOptions = {
  /** Goes along with all that is in the composer, but alone while a message is being corrected: then the rest waits. */
  gif?: ChatMedia;
  onProgress?: (progress: SendProgress) => void;
};

export type MessageComposerApi = {
  text: string;
  setText(text: string): void;
  /** Lays a better form of the text over it, unless it has changed or was sent meanwhile. */
  refineText(before: string, after: string): void;
  /** attachments in the order in which they were added */
  media: ChatMedia[];
  addMedia(items: ChatMedia[]): void;
  removeMedia(id: string): void;
  /** Files that were just chosen are attachments as soon as this device has them. */
  addPicked(picked: Picked): void;
  /** Some of them aren't yet. */
  isTakingIn: boolean;
  /** What was sent leaves as soon as its files are here. */
  isWaiting: boolean;
  /** Ends when all that was chosen is here, and gives whether it can be sent. What has found no room is tried once more. */
  untilTakenIn(): Promise<boolean>;
  composerKey: string;
  conversationCount: number;
  displayName: string;
  isMultiConversation: boolean;
  canSend: boolean;
  /** Whether a group keeps something of what is to be sent for its admins. The person is told which. */
  isRefused(gif?: ChatMedia): boolean;
  replyContext: ComposerReplyContext | null;
  setReplyContext(context: ComposerReplyContext | null): void;
  /** the message that is being corrected */
  editContext: ComposerEditContext | null;
  setEditMode(message: Pick<ChatMessage, 'id' | 'content'>): void;
  cancelEdit(): void;
  /** Closes the edit at once. A text that is refused comes back. */
  handleEditMessage(): Promise<void>;
  /** Empties the composer as soon as all its files are here, most often at once. Ends when the message has left or has to wait, and fails when it can't be sent. */
  sendMessage(options?: SendOptions): Promise<void>;
  /** Sends a place at once. What is being written stays. */
  sendLocationMessage(place: LocationData): Promise<void>;
  /** what the links in the text lead to */
  linkPreviews: ComposerLinkPreview[];
  clearAll(): void;
  retryMessage(message: ChatMessage): Promise<void>;
  retryPendingMessages(conversationId: string): Promise<void>;
};

/** Says so. What was written stays where it is. */
function isTooLong({ length }: string): boolean {
  if (length <= LONGEST_TEXT) return false;
  const most = LONGEST_TEXT.toLocaleString();
  alerts.show(
    'Text too long',
    `A message takes ${most} characters, and this one has ${length.toLocaleString()}. Send it in parts, or as a file.`,
  );
  return true;
}

/** What a person writes to one conversation or several. It outlives the screen on which it was written. */
export function useMessageComposer(options: Options): MessageComposerApi {
  const { conversation, conversations, mode = 'single', forwardContext, messageMetadata, autoSaveDrafts = true } = options;
  const store = useChatStoreApi();
  const served = useMemo(() => normalizeConversationInput(conversation, conversations), [conversation, conversations]);
  const [ownKey] = useState(() => `${NEW_SHARE_KEY}:${newId()}`);
  const composerKey = mode !== 'single' ? ownKey : (served[0]?.id ?? '');
  const text = useChatStore((state) => state.composerTexts[composerKey] ?? '');
  const media: ChatMedia[] = useChatStore((state) => state.composerMedia[composerKey] ?? EMPTY_ARRAY);
  const replyContext = useChatStore((state) => state.composerReplyContext[composerKey] ?? null);
  const editContext = useChatStore((state) => state.composerEditContext[composerKey] ?? null);
  const { sendMessage, editMessage, retryMessage, retryPendingMessages } = useMessageService(composerKey);
  // Until then a message would have nowhere to go.
  const isReady = useDeviceListener() !== null;
  const linkPreviews = useLinkPreviews(composerKey, text);
  const userId = useUser()?.id;

  const hasUnfinished = useStore(takingIn, (files) => media.some(({ id }) => files[id]));
  const [waitsFor, setWaitsFor] = useState<string>();
  const isWaiting = waitsFor === composerKey;

  // What was to be shared or forwarded and wasn't sent is gone with its screen.
  useEffect(() => {
    if (mode === 'single') return;
    return () => {
      const { getComposerMedia, clearComposerState } = store.getState();
      for (const item of getComposerMedia(ownKey)) void removeUnsent(item);
      clearComposerState(ownKey);
    };
  }, [store, mode, ownKey]);

  useEffect(() => {
    if (!autoSaveDrafts || !composerKey || !text.trim()) return;
    const timer = setTimeout(() => store.getState().setComposerDraft(composerKey, text), DRAFT_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [store, composerKey, text, autoSaveDrafts]);

  /** Gives whether it can be sent now. Who corrects a message meanwhile has thought of something else. */
  const untilTakenIn = async () => {
    if (isWaiting) return false;
    setWaitsFor(composerKey);
    const isHere = await hasAll({ store, key: composerKey });
    setWaitsFor(undefined);
    return isHere && !store.getState().getComposerEditContext(composerKey);
  };

  /** Those that may be sent to whoever is picked. Of the others the person is told. */
  const allowed = <Item>(items: Item[], mediaOf: (item: Item) => ChatMedia) => {
    const complaint = refusalOf(served, userId, items.map(mediaOf));
    if (complaint) alerts.show(NOT_ALLOWED, complaint);
    return complaint ? items.filter((item) => !refusalOf(served, userId, [mediaOf(item)])) : items;
  };

  return {
    text,
    setText: (next) => store.getState().setComposerText(composerKey, next),
    refineText(before, after) {
      const { getComposerText, setComposerText } = store.getState();
      if (before !== after && getComposerText(composerKey) === before) setComposerText(composerKey, after);
    },
    media,
    addMedia(items) {
      const taken = allowed(items, (item) => item);
      addMade({ store, key: composerKey }, taken);
      for (const item of items) if (!taken.includes(item)) void removeUnsent(item);
    },
    removeMedia(id) {
      const removed = store
        .getState()
        .getComposerMedia(composerKey)
        .filter((item) => item.id === id);
      store.getState().removeComposerMediaItem(composerKey, id);
      for (const item of removed) void removeUnsent(item);
    },
    addPicked: ({ files, refused }) =>
      takeIn(
        { store, key: composerKey },
        allowed(files, ({ item }) => item),
        refused,
      ),
    isTakingIn: hasUnfinished,
    isWaiting,
    untilTakenIn,
    composerKey,
    conversationCount: served.length,
    displayName: getComposerDisplayName(composerKey, served),
    isMultiConversation: served.length > 1,
    canSend: isReady && served.length > 0 && (text.trim() !== '' || (media.length > 0 && !editContext) || Boolean(forwardContext)),
    isRefused(gif) {
      const complaint = refusalOf(served, userId, [...(gif ? [gif] : []), ...media, ...(forwardContext?.media ?? [])]);
      if (complaint) alerts.show(NOT_ALLOWED, complaint);
      return complaint !== undefined;
    },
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
      if (words === originalContent || (await editMessage(messageId, words)) === 'done') return;
      if (!getComposerEditContext(composerKey)) startEdit(store, composerKey, { id: messageId, content: originalContent }, words);
    },
    async sendMessage({ gif, onProgress } = {}) {
      if (!composerKey) throw new Error('Cannot send: invalid composer key');
      if (gif && (store.getState().getComposerEditContext(composerKey) || media.length >= MOST_ATTACHMENTS))
        return sendToEach({ composerKey, conversations: served, text: '', media: [gif] }, sendMessage, onProgress);
      if (isTakingIn({ store, key: composerKey }) && !(await untilTakenIn())) return;
      const { getComposerText, clearComposerText, getComposerMedia, setComposerMedia } = store.getState();
      const { getComposerReplyContext, setComposerReplyContext } = store.getState();
      const words = getComposerText(composerKey).trim();
      const own = getComposerMedia(composerKey);
      const attached = gif ? [...own, gif] : own;
      if ((!words && !attached.length && !forwardContext) || !served.length)
        throw new Error('Cannot send: no content or invalid composer key');
      if (isTooLong(words)) return;
      const replyInfo = getComposerReplyContext(composerKey);
      clearComposerText(composerKey);
      if (own.length) setComposerMedia(composerKey, []);
      if (replyInfo) setComposerReplyContext(composerKey, null);
      store.getState().setComposerLinkPreviews(composerKey, []);
      const snapshot = {
        composerKey,
        conversations: served,
        text: words,
        media: attached,
        replyInfo,
        forwarded: forwardContext,
        messageMetadata,
      };
      await sendToEach(snapshot, sendMessage, onProgress);
    },
    async sendLocationMessage(place) {
      if (!composerKey) throw new Error('Cannot send: invalid composer key');
      const { getComposerReplyContext, setComposerReplyContext } = store.getState();
      const replyInfo = getComposerReplyContext(composerKey);
      await sendToEach({ composerKey, conversations: served, text: '', place, replyInfo }, sendMessage);
      if (replyInfo && getComposerReplyContext(composerKey) === replyInfo) setComposerReplyContext(composerKey, null);
    },
    linkPreviews,
    clearAll() {
      if (composerKey) store.getState().clearComposerState(composerKey);
    },
    retryMessage,
    retryPendingMessages,
  };
}
