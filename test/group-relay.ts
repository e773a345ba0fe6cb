import { snakeToCamelCase } from '@/api/requests/key-case';
import type { GroupCiphertext } from '@/crypto/groups/group-cipher';
import { clock } from '@/platform/basics/clock';
import { answeringSocket } from './answering-socket';

type Place = { userId: string; deviceId: string };
type Pushed = {
  distribution_messages: { user_id: string; device_id: string }[];
  target_user_id: string;
  target_device_id: string;
  message_id?: string;
  message: object;
};
/** What a device is told about keys and members, with the row of the member whom it is about. */
export type Letter = {
  event: string;
  payload: object;
  member?: { userId: string; status: 'active' | 'left'; joinedAt?: string };
  isFarewell?: boolean;
};
type Envelope = { id: string; senderId: string; senderDeviceId: string; groupCiphertext: GroupCiphertext };

/**
 * Takes what the devices of one group push, as the server does, but keeps it until the test hands it over: when, in which order and how
 * often is the test's business. Who is in the group says the test as well.
 */
export function groupRelay(conversationId: string, places: Place[]) {
  const members = new Set<string>();
  const boxes = new Map(places.map(({ deviceId }) => [deviceId, { letters: [] as Letter[], messages: [] as object[] }]));
  /** the messages in the order of their coming, each with those who were in the group then */
  const written: { envelope: Envelope; members: string[] }[] = [];

  const boxOf = ({ deviceId }: Pick<Place, 'deviceId'>) => boxes.get(deviceId) ?? { letters: [], messages: [] };

  function receive(from: Place, event: string, { target_user_id: userId, target_device_id: deviceId, ...payload }: Pushed) {
    if (event === 'sender_key_distribution') {
      const sender = { conversationId, senderUserId: from.userId, senderDeviceId: from.deviceId };
      for (const { user_id, device_id, ...key } of payload.distribution_messages)
        if (members.has(user_id))
          boxOf({ deviceId: device_id }).letters.push({
            event: 'sender_key_received',
            payload: { targetDeviceId: device_id, ...sender, ...snakeToCamelCase<object>(key) },
          });
      return undefined;
    }
    const message = snakeToCamelCase<Envelope>(payload.message);
    if (event === 'new:local_message') {
      written.push({ envelope: message, members: [...members] });
      for (const place of places) if (members.has(place.userId) && place.deviceId !== from.deviceId) boxOf(place).messages.push(message);
      return undefined;
    }
    if (!members.has(userId)) return { code: 'NOT_PARTICIPANT' };
    const requester = { requesterUserId: from.userId, requesterDeviceId: from.deviceId, messageId: payload.message_id };
    if (event === 'direct_message_redelivery') boxOf({ deviceId }).messages.push(message);
    else boxOf({ deviceId }).letters.push({ event, payload: { conversationId, targetDeviceId: deviceId, ...requester } });
    return undefined;
  }

  function answer(from: Place, event: string, payload: Pushed) {
    if (event === 'heartbeat' || event === 'phx_leave') return undefined;
    if (!members.has(from.userId)) return { code: 'NOT_PARTICIPANT' };
    return event === 'phx_join' ? undefined : receive(from, event, payload);
  }

  return {
    members,
    written,
    boxOf,
    /** Somebody has come or gone: all who are in the group hear of it, and who went as well, unless they are back before that. */
    changeMember(userId: string, isAdded: boolean) {
      const change = { conversationId, action: isAdded ? 'added' : 'removed', participantUserId: userId };
      const letter: Letter = {
        event: 'group_membership_changed',
        payload: { ...change, conversationType: 'group', isEncrypted: true },
        member: isAdded ? { userId, status: 'active', joinedAt: clock.iso() } : { userId, status: 'left' },
      };
      if (isAdded) members.add(userId);
      for (const place of places) {
        const { letters } = boxOf(place);
        const farewell = letters.findIndex(({ isFarewell }) => isFarewell);
        if (place.userId === userId && farewell >= 0) letters.splice(farewell, 1);
        if (place.userId === userId || members.has(place.userId))
          letters.push({ ...letter, isFarewell: place.userId === userId && !isAdded });
      }
    },
    /** The device's connection. */
    connect: (place: Place) => answeringSocket((event, payload) => answer(place, event, payload)),
  };
}

export type GroupRelay = ReturnType<typeof groupRelay>;
