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
 * The app's own Android module for messages. It remembers the conversation whose notification was pressed until it is cleared, and emits
 * "ChatNotificationOpened" with its id.
 */
export type ChatNotificationModule = {
  /** Every value is a text. What belongs to one conversation stands under one tag. Fails when notifications are off. */
  renderDecryptedChatNotification(notification: Record<string, string>): Promise<void>;
  getPendingConversationId(): Promise<string | null>;
  clearPendingConversationId(): Promise<void>;
};

/** The same for iPhones, which tell of a press themselves. */
export type IosChatNotificationModule = {
  renderDecryptedChatNotification(notification: {
    id: string;
    title: string;
    subtitle: string;
    body: string;
    /** What has the same stands on one pile. */
    thread: string;
    data: Record<string, string>;
  }): Promise<void>;
};

export type ChatNotifications = {
  renderDecryptedChatNotification(notification: DecryptedChatNotification): Promise<void>;
  /** Gives the conversation of each notification that is pressed, the one that started the app included. */
  onOpened(listener: (conversationId: string) => void): () => void;
};
