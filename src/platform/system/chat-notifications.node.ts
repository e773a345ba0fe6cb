/*
 * Records notifications in a list instead of showing them; `onOpened` never calls its listener,
 * and its stop function does nothing.
 */
import type { ChatNotifications, DecryptedChatNotification } from './chat-notifications.types';

const shown: DecryptedChatNotification[] = [];

/** Tests read what was `shown`. */
export const chatNotifications: ChatNotifications & { shown: DecryptedChatNotification[] } = {
  shown,
  renderDecryptedChatNotification: async (notification) => void shown.push(notification),
  onOpened: () => () => {},
};
