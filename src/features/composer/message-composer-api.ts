import type { ChatMedia, ChatMessage } from '@/chat/chat-message';
import type { ForwardContext } from '@/chat/forward-context';
import type { ComposerEditContext, ComposerLinkPreview, ComposerReplyContext } from '@/chat/store/chat-state';
import type { LocationData } from '@/messaging/places/location-service';
import type { ShareItem } from '@/navigation/share-items';
import type { Picked } from './parts/pick-attachments';
import type { SendProgress, Special } from './send-to-each';

type SendOptions = {
  /** Goes along with all that is in the composer, but alone while a message is being corrected: then the rest waits. */
  gif?: ChatMedia;
  onProgress?: (progress: SendProgress) => void;
};

export type MessageComposerApi = {
  text: string;
  setText(text: string): void;
  /** Replaces the text, say with names turned into mentions, unless it has changed or was sent meanwhile. */
  refineText(before: string, after: string): void;
  /** attachments in the order in which they were added */
  media: ChatMedia[];
  addMedia(items: ChatMedia[]): void;
  removeMedia(id: string): void;
  /** Files that were just chosen are attachments as soon as this device has them. */
  addPicked(picked: Picked): void;
  /** Some of the chosen files are still being copied to this device. */
  isTakingIn: boolean;
  /** "Send" was pressed, and waits for files that are still being copied. */
  isWaiting: boolean;
  /** Ends when all that was chosen is here, and gives whether it can be sent. What has found no room is tried once more. */
  untilTakenIn(): Promise<boolean>;
  /** a place that goes out with the text */
  location: LocationData | null;
  setLocation(place: LocationData | null): void;
  /** Takes over what another app has shared, after what is written. Ends when its files are here. */
  addSharedData(items: ShareItem[]): Promise<void>;
  /** What was shared at first isn't all here yet. */
  isPreparing: boolean;
  composerKey: string;
  conversationCount: number;
  displayName: string;
  isMultiConversation: boolean;
  canSend: boolean;
  /** Whether a group allows only its admins to send something of this. The person is told what. */
  isRefused(gif?: ChatMedia): boolean;
  forwardContext: ForwardContext | null;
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
  /** Sends what has a kind of its own at once. What is being written stays. Gives whether it left: where only admins may, the person is told so. */
  sendSpecial(special: Special): Promise<boolean>;
  sendLocationMessage(place: LocationData, locationType?: string): Promise<boolean>;
  /** Sends these words with all else that is here, which stays as it is. */
  sendToMultipleConversations(text: string): Promise<void>;
  /** A correction or a place is on its way. */
  isSending: boolean;
  /** what the links in the text lead to */
  linkPreviews: ComposerLinkPreview[];
  clearAll(): void;
  /** Whether emojis stand in place of the keyboard. */
  showEmojiPicker: boolean;
  setShowEmojiPicker(isShown: boolean): void;
  toggleEmojiPicker(): void;
  /** kept for whoever lays out what is above the composer */
  messageInputHeight: number;
  setMessageInputHeight(height: number): void;
  retryMessage(message: ChatMessage): Promise<void>;
  retryPendingMessages(conversationId: string): Promise<void>;
};
