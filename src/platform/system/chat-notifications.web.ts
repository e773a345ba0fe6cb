import type { ChatNotifications } from './chat-notifications.types';

/** Pages get no pushes, so there is nothing to announce. */
export const chatNotifications: ChatNotifications = { renderDecryptedChatNotification: async () => {}, onOpened: () => () => {} };
