/*
 * Hooks a device's topic up to the incoming messages: a synced message goes to gather together
 * with the conversation's arrived handler, and an update goes straight to update. A failed join is
 * only logged.
 */
import { log } from '@/platform/log';
import { isRecord } from './clean-incoming';
import type { ConversationEvents } from './conversation-events';
import type { Incoming } from './incoming';
import { textOf } from './payload-shapes';
import type { Topic } from './topic-registry';

export const deviceSyncTopic = (deviceId: string) => `device_sync:${deviceId}`;

/** Keeps this device in step with conversations that aren't open on it, and with what it missed while it was away. */
export function followDeviceSync(topic: Topic, incoming: Incoming, conversations: ConversationEvents) {
  topic.on('device_sync_realtime', (payload) => {
    // Both steps yield undefined for a payload of the wrong shape, so one check covers a missing
    // message and a missing conversationId.
    const message = isRecord(payload) ? payload.message : undefined;
    const conversationId = isRecord(message) ? textOf(message, 'conversationId') : undefined;
    if (!conversationId) return log.warn('📱 Realtime device sync payload missing message');
    return incoming.gather(message, conversationId, conversations.arrived);
  });
  topic.on('message:update', (payload) => incoming.update(payload));
  topic.onJoin((reply) => {
    if (reply.status === 'error') log.error('❌ DEVICE SYNC CHANNEL FAILED:', reply.response);
  });
}
