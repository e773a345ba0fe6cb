import type { Socket } from 'phoenix';
import { readSession } from '@/api/session/session';
import { settleKeys } from '@/backup/keys/device-keys';
import { createChatStore } from '@/chat/store/chat-store';
import { createEncryptedPayload } from '@/crypto/payload-codec';
import { MessageRepository } from '@/data/messages/message-repository';
import { DeviceRepository } from '@/data/people/device-repository';
import type { Message } from '@/data/schema/messages';
import { OwnDevice } from '@/device/own-device';
import type { ConversationView } from '@/device/shown-conversations';
import { SocketConnection } from '@/line/socket-connection';
import { conversationTopic, type Topic, topicsOf, withTopic } from '@/line/topic-registry';
import { createMessageService } from '@/messaging/outgoing/message-service';
import { thisDevice } from '@/platform/app/on-device.node';
import { clock } from '@/platform/basics/clock';
import { newId } from '@/platform/basics/ids';
import { followInbox } from '@/realtime/conversations/inbox';
import { createPresenceStore, followPresence } from '@/realtime/conversations/presence';
import { DeviceListener } from '@/realtime/device-listener';
import { deviceSyncTopic } from '@/realtime/own-devices/device-sync';
import { LocalPowerSyncConnector } from '@/sync/sync-connector';
import type { RunningServer } from '../server/start';
import { type SignedInDevice, signedInDevice } from './signed-in-device';

const atNewest: ConversationView = { scrollOffset: () => 0, onFirstUnread: () => {}, defer: (change) => change() };

/** A device with keys that sends, hears and stores everything as the app does, without its screens. */
export async function chattingDevice(server: RunningServer, email: string | undefined, deviceId: string, hasKeys = true) {
  const signedIn = await signedInDevice(server, email, deviceId);
  if (hasKeys) await signedIn.on(() => settleKeys(signedIn.db, deviceId, () => {}));
  return startApp(signedIn);
}

/** The same person's app once more in the same browser: another screen over the same database. */
export const secondTab = (device: ChattingDevice) => startApp(device.signedIn);

/** The app is ended without a warning, and started again over what the device has kept. */
export async function restart(device: ChattingDevice): Promise<ChattingDevice> {
  await device.stop();
  return startApp(device.signedIn);
}

/** The person signs out, which leaves only the device's own keys on it, and signs in again. */
export async function startAfresh(server: RunningServer, device: ChattingDevice): Promise<ChattingDevice> {
  await device.close();
  const email = server.people.find(({ id }) => id === device.userId)?.email;
  return chattingDevice(server, email, device.deviceId);
}

async function startApp(signedIn: SignedInDevice) {
  const { on, userId, deviceId, powerSync, db } = signedIn;
  const devices = new DeviceRepository(db);
  const store = createChatStore();
  const token = (await on(readSession))?.token ?? '';
  store.setState({ userToken: token, user: { _id: userId, id: userId } as never });

  const connection = new SocketConnection((token) => {
    // All devices of a test hear of a new token, but it is for one of them.
    if (thisDevice() === deviceId) on(() => connection.setInputs({ token, userId, isSyncing: true, devices }));
  });
  const connected = () => (connection.getState().isConnected ? connection.getState().socket : null);
  const device = new OwnDevice({ db, powerSync }, userId, deviceId, store, connected);
  const listener = new DeviceListener(device);
  const service = createMessageService(device);
  const presence = createPresenceStore();
  const sync = new LocalPowerSyncConnector(powerSync, { retryDelayMs: 50, crudUploadThrottleMs: 10 });
  await on(() => sync.connectToLocal());

  const open = new Map<string, ConversationView>();
  const held = new Map<string, Topic>();
  let ends: (() => void)[] = [];
  const hold = (name: string) => {
    const { socket, isConnected } = connection.getState();
    if (!socket || !isConnected) return undefined;
    const topic = topicsOf(socket).lend(name);
    ends.push(() => topic.giveBack());
    return topic;
  };
  const openTopic = (id: string) => {
    const topic = hold(conversationTopic(id));
    if (topic) held.set(id, topic);
  };
  let wasConnected = false;
  const followConnection = () => {
    const { socket, isConnected } = connection.getState();
    if (isConnected === wasConnected) return;
    wasConnected = isConnected;
    for (const end of ends.splice(0)) end();
    held.clear();
    if (!isConnected || !socket) return;
    ends = [listener.conversations.follow(socket)];
    const presenceTopic = hold(`user_presence:${userId}`);
    if (presenceTopic) ends.push(followPresence(presenceTopic, presence), listener.followPerson(presenceTopic));
    const inboxTopic = hold(`inbox:${userId}`);
    if (inboxTopic) ends.push(followInbox(inboxTopic, store, new Set()));
    const syncTopic = hold(deviceSyncTopic(deviceId));
    if (syncTopic) listener.followDevice(syncTopic);
    for (const id of open.keys()) openTopic(id);
  };
  const stops = [on(() => connection.subscribe(followConnection)), on(connection.start), on(listener.followTabs)];
  const stop = async () => {
    for (const stop of stops) stop();
    for (const end of ends) end();
    store.getState().setUser(null);
    await sync.disconnect();
  };

  return {
    ...signedIn,
    signedIn,
    sync,
    listener,
    service,
    device,
    /** the same rows, with what only tests call */
    stored: new MessageRepository(db, powerSync),
    store,
    presence,
    connection,
    goOnline: () => on(() => connection.setInputs({ token: store.getState().userToken, userId, isSyncing: true, devices })),
    goOffline: () => on(() => connection.setInputs({ token: '', userId, isSyncing: false, devices })),
    /** Opens the conversation's screen, at the newest message unless the view says otherwise. */
    openConversation(id: string, view = atNewest) {
      const ends = [listener.conversations.open(id, view), listener.conversations.lookAt(id)];
      // Its list would say so.
      const look = async () => {
        if (view.scrollOffset() > 0) return;
        const newest = await device.messages.getMessagesByConversation(id, 20);
        const last = newest.find(({ senderId }) => senderId !== userId);
        if (last && open.get(id) === view) listener.conversations.saw(id, last);
      };
      ends.push(store.subscribe(({ messages }, before) => void (messages[id] !== before.messages[id] && on(look))));
      open.set(id, view);
      void on(look);
      on(() => openTopic(id));
      return () => {
        for (const end of ends) end();
        open.delete(id);
        held.get(id)?.giveBack();
        held.delete(id);
      };
    },
    topic: (id: string) => held.get(id),
    /** Stores and shows a text, encrypts it for the other person's devices and one's own, and pushes it. A later version may say `more`. */
    async write(id: string, recipientId: string, content: string, more: object = {}) {
      const messageId = newId();
      const draft = { id: messageId, conversationId: id, content, type: 'text' as const, senderId: userId, createdAt: clock.iso() };
      const row = await device.messages.createMessage({ ...draft, senderDeviceId: deviceId });
      store.getState().addMessage(id, { ...row, readReceipts: [] });
      const payload = await on(() => createEncryptedPayload(device.encryption, { ...row, ...more }, recipientId));
      const push = () => on(() => held.get(id)?.push('new:local_message', payload));
      return { id: messageId, payload, push, reply: await push() };
    },
    /** Writes a text in the composer. */
    say: (conversationId: string, content: string) => on(() => service.sendMessage({ conversationId, content, type: 'text' })),
    /** Asks the device that wrote a message to send it again, whether it is missing here or not. */
    askFor: ({ id, conversationId, senderId, senderDeviceId }: Pick<Message, 'id' | 'conversationId' | 'senderId' | 'senderDeviceId'>) =>
      on(() =>
        withTopic(connected() as Socket, conversationTopic(conversationId), ({ channel }) =>
          device.groups.distribution.requestMessageRedelivery(conversationId, senderId, senderDeviceId ?? '', id, channel),
        ),
      ),
    stop,
    async close() {
      await stop();
      await signedIn.close();
    },
  };
}

export type ChattingDevice = Awaited<ReturnType<typeof chattingDevice>>;
