/** Says who wrote what. Times are in whole seconds. */
export type DecryptedChatNotification = {
  messageId: string;
  conversationId: string;
  senderId: string;
  senderName: string;
  conversationName: string;
  body: string;
  messageType: string;
  isGroupChat: boolean;
  messageTimestampSec: number;
};

/**
 * The app's own Android module for messages. It remembers the conversation whose notification was pressed until it is cleared, emits
 * "ChatNotificationOpened" with its id, and starts the task "EncryptedChatPushTask" for each push with a message.
 */
export type ChatNotificationModule = {
  /** Every value is a text. What belongs to one conversation stands under one tag. */
  renderDecryptedChatNotification(notification: Record<string, string>): Promise<void>;
  getPendingConversationId(): Promise<string | null>;
  clearPendingConversationId(): Promise<void>;
};

export type ChatNotifications = {
  renderDecryptedChatNotification(notification: DecryptedChatNotification): Promise<void>;
  /** Gives the conversation of each notification that is pressed, the one that started the app included. */
  onOpened(listener: (conversationId: string) => void): () => void;
};
