import { requireOptionalNativeModule } from 'expo';
import {
  addNotificationResponseReceivedListener,
  clearLastNotificationResponse,
  getLastNotificationResponse,
  type NotificationResponse,
  scheduleNotificationAsync,
  setBadgeCountAsync,
} from 'expo-notifications';
import { Platform } from 'react-native';
import { type TellsEvents, takeWhenever } from '../app/kept-by-android';
import { log } from '../basics/log';
import { singleFlight } from '../basics/single-flight';
import type { ChatNotificationModule, ChatNotifications, DecryptedChatNotification } from './chat-notifications.types';

const module =
  Platform.OS === 'android' ? requireOptionalNativeModule<ChatNotificationModule & TellsEvents>('ChatNotificationModule') : null;

function toAndroidNotificationMap(notification: DecryptedChatNotification): Record<string, string> {
  const { messageId, conversationId, senderId, senderName, conversationName, body, messageType, messageTimestampSec } = notification;
  const isGroupChat = String(notification.isGroupChat);
  return {
    type: 'chat_message',
    _id: messageId,
    message_id: messageId,
    message_type: messageType || 'text',
    message: body,
    sender_id: senderId,
    sender_name: senderName,
    conversation_id: conversationId,
    conversation_name: conversationName,
    is_group_chat: isGroupChat,
    message_timestamp: String(messageTimestampSec),
    messaging_style_message_timestamp: String(messageTimestampSec * 1000),
    notification_tag: conversationId,
    android_notification_tag: conversationId,
    messaging_style_conversation_title: conversationName,
    messaging_style_is_group_conversation: isGroupChat,
    messaging_style_person_key: `sender_${senderId}`,
    messaging_style_person_name: senderName,
  };
}

const android: ChatNotifications = {
  async renderDecryptedChatNotification(notification) {
    if (!module?.renderDecryptedChatNotification) throw new Error('ChatNotificationModule.renderDecryptedChatNotification is unavailable');
    await module.renderDecryptedChatNotification(toAndroidNotificationMap(notification));
  },
  onOpened(listener) {
    if (!module) return () => {};
    // The event only says that there is one: whoever takes it clears it, so that a press opens once.
    const take = singleFlight(async () => {
      try {
        const conversationId = await module.getPendingConversationId();
        if (!conversationId) return;
        await module.clearPendingConversationId();
        listener(conversationId);
      } catch (failure) {
        log.error('[DeeplinkProvider] Error checking pending chat notification:', failure);
      }
    });
    return takeWhenever(module, 'ChatNotificationOpened', take);
  },
};

const ios: ChatNotifications = {
  async renderDecryptedChatNotification({ messageId, conversationId, senderId, senderName, conversationName, isGroupChat, body }) {
    const marks = { type: 'chat_message', notification_type: 'chat_message' };
    await scheduleNotificationAsync({
      identifier: `chat-${messageId}`,
      content: {
        title: isGroupChat ? conversationName : senderName,
        body: body || 'New message',
        data: { ...marks, message_id: messageId, conversation_id: conversationId, sender_id: senderId },
      },
      trigger: null,
    });
  },
  onOpened(listener) {
    void setBadgeCountAsync(0).catch(() => {});
    let taken = '';
    const take = ({ notification: { request } }: NotificationResponse) => {
      clearLastNotificationResponse();
      if (request.identifier === taken) return;
      taken = request.identifier;
      const { conversation_id: conversationId } = request.content.data ?? {};
      if (typeof conversationId === 'string') listener(conversationId);
    };
    const subscription = addNotificationResponseReceivedListener(take);
    // The press that started the app came before anybody listened, and may be told all the same.
    const earlier = getLastNotificationResponse();
    if (earlier) take(earlier);
    return () => subscription.remove();
  },
};

export const chatNotifications = Platform.OS === 'android' ? android : ios;
