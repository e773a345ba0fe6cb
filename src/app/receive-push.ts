/*
 * Passes a push through calls, notifications and chat in turn, waiting for each, so a step that
 * throws keeps the later ones from running.
 */
import { refreshNotifications } from '@/api/notifications/unread-notifications';
import { receiveCallPush } from '@/calls/call-events';
import { log } from '@/platform/basics/log';
import type { PushData } from '@/platform/system/push-messages.types';
import { formatPushResultForLog, handleEncryptedChatPush } from '@/realtime/incoming/chat-push';
import { listenerFor } from '@/realtime/running-listener';

/** The one place where pushes arrive. Each says by its type whose it is. */
export async function receivePush(data: PushData, pushId?: string) {
  await receiveCallPush(data);
  if (data.notification_type === 'CHAT_MESSAGE' || data.notification_type === 'NEW_MESSAGE') await refreshNotifications();
  // The first id that isn't empty wins: message_id, then messageId, then the id that came beside
  // the data.
  const result = await handleEncryptedChatPush({ ...data, message_id: data.message_id || data.messageId || pushId }, listenerFor);
  if (result.code.startsWith('ignored')) return;
  log.info('[Push] A message came as a push:', ...Object.values(formatPushResultForLog(result)).filter(Boolean));
}
