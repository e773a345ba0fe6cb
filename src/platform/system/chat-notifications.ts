/*
 * Shows decrypted messages as system notifications and reports the conversation of a pressed one.
 * The platform is chosen once, at loading. Android keeps the pressed conversation in the native
 * module, from which it is taken and cleared; on iOS the presses come through expo-notifications,
 * both as events and as the last response. Without the native module rendering rejects on either
 * platform, while iOS can still report presses.
 */
import { requireOptionalNativeModule } from 'expo';
import {
  addNotificationResponseReceivedListener,
  clearLastNotificationResponse,
  dismissAllNotificationsAsync,
  getLastNotificationResponse,
  type NotificationResponse,
  setBadgeCountAsync,
} from 'expo-notifications';
import { Platform } from 'react-native';
import { appState } from '../app/app-state';
import { type TellsEvents, takeWhenever } from '../app/kept-by-android';
import { log } from '../basics/log';
import { singleFlight } from '../basics/single-flight';
import type {
  ChatNotificationModule,
  ChatNotifications,
  DecryptedChatNotification,
  IosChatNotificationModule,
} from './chat-notifications.types';

const NAME = 'ChatNotificationModule';

/**
 * Flattens the notification into texts, since the module takes no other values: `true` becomes
 * "true", and 1700000000 seconds become "1700000000000" in the field that is multiplied by 1000.
 */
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

const unavailable = () => new Error(`${NAME}.renderDecryptedChatNotification is unavailable`);

const onAndroid = (module: (ChatNotificationModule & TellsEvents) | null): ChatNotifications => ({
  async renderDecryptedChatNotification(notification) {
    if (!module?.renderDecryptedChatNotification) throw unavailable();
    await module.renderDecryptedChatNotification(toAndroidNotificationMap(notification));
  },
  onOpened(listener) {
    // Without the module no press can be told, but the caller still gets a function to call at the
    // end.
    if (!module) return () => {};
    // The event only says that there is one: whoever takes it clears it, so that a press opens once.
    const take = singleFlight(async () => {
      try {
        const conversationId = await module.getPendingConversationId();
        // Nothing is pending, so `take` may run at any time without harm.
        if (!conversationId) return;
        // Cleared before the listener hears of it: if clearing fails, the listener isn't called
        // and the failure is logged.
        await module.clearPendingConversationId();
        listener(conversationId);
      } catch (failure) {
        log.error('[DeeplinkProvider] Error checking pending chat notification:', failure);
      }
    });
    return takeWhenever(module, 'ChatNotificationOpened', take);
  },
});

const onIos = (module: IosChatNotificationModule | null): ChatNotifications => ({
  // A group shows its name as the title with the sender below; a chat between two shows just the
  // sender. An empty body becomes "New message".
  async renderDecryptedChatNotification({ messageId, conversationId, senderId, senderName, conversationName, isGroupChat, body }) {
    if (!module?.renderDecryptedChatNotification) throw unavailable();
    const marks = { type: 'chat_message', notification_type: 'chat_message' };
    await module.renderDecryptedChatNotification({
      id: `chat-${messageId}`,
      title: isGroupChat ? conversationName : senderName,
      subtitle: isGroupChat ? senderName : '',
      body: body || 'New message',
      thread: conversationId,
      data: { ...marks, message_id: messageId, conversation_id: conversationId, sender_id: senderId },
    });
  },
  onOpened(listener) {
    // Whoever looks at the app sees there what is new.
    const tidyUp = (state: string) => {
      if (state !== 'active') return;
      // Both calls start at once and each has its own catch, so one failing doesn't hold up the
      // other.
      for (const task of [setBadgeCountAsync(0), dismissAllNotificationsAsync()])
        task.catch((failure) => log.warn('Old notifications stay:', failure));
    };
    const stop = appState.onChange(tidyUp);
    // The app may be active already, so the current state is handled without waiting for a change.
    tidyUp(appState.current());
    let taken = '';
    const take = ({ notification: { request } }: NotificationResponse) => {
      // Clears the stored response, so that a later `getLastNotificationResponse` doesn't give
      // this press again.
      clearLastNotificationResponse();
      // The same press can come from the listener and as the earlier response; the second is
      // dropped. Only the last identifier is kept.
      if (request.identifier === taken) return;
      taken = request.identifier;
      const { conversation_id: conversationId } = request.content.data ?? {};
      // A notification whose data has no conversation id as text is passed over.
      if (typeof conversationId === 'string') listener(conversationId);
    };
    // Subscribes before asking for the earlier press, so that none slips through between the two.
    const subscription = addNotificationResponseReceivedListener(take);
    // The press that started the app came before anybody listened, and may be told all the same.
    const earlier = getLastNotificationResponse();
    if (earlier) take(earlier);
    return () => {
      subscription.remove();
      stop();
    };
  },
});

export const chatNotifications =
  Platform.OS === 'android' ? onAndroid(requireOptionalNativeModule(NAME)) : onIos(requireOptionalNativeModule(NAME));
