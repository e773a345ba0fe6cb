import { now } from '../accounts/sessions';
import { conversationRecord, createGroup, openDirect } from '../conversations/conversations';
import type { ConversationLog } from '../conversations/log';
import type { Conversation, Membership } from '../conversations/membership';
import type { Notices } from '../conversations/notices';
import type { Notifications } from '../conversations/notifications';
import type { Presence } from '../realtime/presence';
import { SETTINGS } from '../store/settings';
import type { Store } from '../store/store';
import { snakeKeys } from './camel';
import { type CallerRequest, type Route, route } from './http';
import { type Input, isRecord, optionalId, optionalText, textList, wholeNumber } from './input';
import { writable } from './records';
import { badRequest, forbidden, Refusal } from './refusal';

const GROUP_TYPES = ['group', 'channel', 'broadcast'];
const UNITS: Record<string, number> = { s: 1, m: 60 };

/** What a member may change who may change the group; what members may do is up to its admins. */
const ABOUT = ['name', 'description', 'avatar', 'message_sync_enabled', 'auto_delete_messages'];
/** Two people go by their own names and pictures: one who could give their conversation others would pass for somebody else. */
const OF_TWO = { message_sync_enabled: SETTINGS.message_sync_enabled };

/** "5m" is 300 seconds; "off" and "custom" carry no duration. */
function seconds(duration: unknown): number | null {
  const [, count, unit] = /^(\d+)([sm])$/.exec(String(duration)) ?? [];
  return count && unit ? Number(count) * (UNITS[unit] ?? 1) : null;
}

type Services = {
  store: Store;
  membership: Membership;
  log: ConversationLog;
  presence: Presence;
  notices: Notices;
  notifications: Notifications;
};

export function conversationRoutes({ store, membership, log, presence, notices, notifications }: Services): Route[] {
  const record = (id: string, viewerId: string) => ({
    ...conversationRecord(store, membership.conversationFor(id, viewerId), viewerId),
    next_owner_id: membership.heirOf(id, viewerId),
  });

  /** People who meet see at once who of them is here. */
  function begin(id: string, userId: string) {
    presence.introduce(membership.memberIds(id));
    return record(id, userId);
  }

  function create({ body, caller }: CallerRequest) {
    const type = optionalText(body, 'type') ?? 'direct';
    const people = textList(body.participants);
    const unknown = people.find((id) => !store.get('SELECT 1 FROM users WHERE id = ?', id));
    if (unknown) throw badRequest('One of the people is not known here.');
    if (type === 'direct') {
      const other = people.find((id) => id !== caller.userId);
      if (!other) throw badRequest('A direct conversation needs another person.');
      return begin(openDirect(store, membership, caller.userId, other), caller.userId);
    }
    if (!GROUP_TYPES.includes(type)) throw badRequest(`There are no conversations of the type "${type}".`);
    const id = optionalId(body, 'id');
    const known = id && store.get<{ created_by: string }>('SELECT created_by FROM conversations WHERE id = ?', id);
    // The answer to the first request was lost on its way.
    if (known && known.created_by === caller.userId) return record(id, caller.userId);
    if (known) throw new Refusal(409, 'This conversation exists already.');
    const chosen = isRecord(body.settings) ? body.settings : body;
    // Who makes a group says in one word whether its members may change it and pin; later these are two.
    const settings: Input = { can_pin_messages: chosen.can_edit_group_settings, ...chosen };
    const group = createGroup(store, membership, caller.userId, people, {
      id,
      type,
      settings: writable({ ...settings, name: body.name, auto_delete_messages: seconds(settings.auto_delete_duration) }, SETTINGS),
    });
    const { auto_delete_messages: timer } = membership.conversation(group);
    if (timer) notices.writeTimer(group, caller.userId, timer);
    return begin(group, caller.userId);
  }

  /** Both sides of a direct conversation may mark it encrypted; nothing ever marks one unencrypted. */
  function update(conversation: Conversation, body: Input, userId: string) {
    const changes = writable(body, conversation.type === 'direct' ? OF_TWO : SETTINGS);
    const isPlain = conversation.can_edit_group_settings === 1 && Object.keys(changes).every((name) => ABOUT.includes(name));
    const mayEdit = conversation.type === 'direct' || isPlain || membership.isAdmin(conversation.id, userId);
    if (Object.keys(changes).length && !mayEdit) throw forbidden('Only admins can change this group.');
    const turnsEncrypted = !conversation.is_encrypted && (body.is_encrypted === true || body.is_encrypted === 1);
    if (turnsEncrypted) Object.assign(changes, { is_encrypted: 1, encryption_enabled_at: now() });
    store.update('conversations', conversation.id, { ...changes, updated_at: now() });
    const timer = changes.auto_delete_messages;
    if (timer !== undefined && (timer || null) !== (conversation.auto_delete_messages || null))
      notices.writeTimer(conversation.id, userId, Number(timer) || null);
    return record(conversation.id, userId);
  }

  return [
    route('POST', '/api/conversations', create),
    route('GET', '/api/conversations/:id', ({ params, caller }) => record(params.id as string, caller.userId)),
    route('PUT', '/api/conversations/:id', ({ params, body, caller }) => {
      const changes = isRecord(body.conversation) ? body.conversation : body;
      return { data: update(membership.conversationFor(params.id as string, caller.userId), changes, caller.userId) };
    }),
    route('PUT', '/api/conversations/:id/powersync', ({ params, body, caller }) =>
      update(membership.conversationFor(params.id as string, caller.userId), body, caller.userId),
    ),
    // One's own copy of it goes; the others keep theirs.
    route('DELETE', '/api/conversations/:id', ({ params, caller }) => {
      membership.conversationFor(params.id as string, caller.userId);
      const own = membership.participant(params.id as string, caller.userId);
      if (own) membership.leave(own, 'deleted');
      return { success: true };
    }),
    route('GET', '/api/conversations/:id/group-epoch', ({ params, caller }) => {
      const { id } = membership.conversationFor(params.id as string, caller.userId);
      return { group_epoch: membership.epoch(id) };
    }),
    route('GET', '/api/conversations/:id/messages', ({ params, query, caller }) => {
      const { id } = membership.conversationFor(params.id as string, caller.userId);
      return snakeKeys(log.page(id, caller.userId, wholeNumber(query.get('limit'), 50, 200), wholeNumber(query.get('cursor'), 0)));
    }),
    route('GET', '/api/conversations/:id/notices', ({ params, caller }) => {
      const id = params.id as string;
      // Whoever left goes on reading what they have.
      if (!['left', 'pending'].includes(membership.participant(id, caller.userId)?.status ?? ''))
        membership.conversationFor(id, caller.userId);
      return { notices: notices.list(id, caller.userId) };
    }),
    route('DELETE', '/api/conversations/:id/notices', ({ params, caller }) => ({
      cleared: notifications.clear(caller.userId, params.id as string),
    })),
    route('POST', '/api/conversations/:id/participants', ({ params, body, caller }) => {
      const conversation = membership.conversationFor(params.id as string, caller.userId);
      const people = textList(body.participant_ids);
      if (conversation.type === 'direct') throw badRequest('A direct conversation has two people.');
      if (!people.length) throw badRequest('Nobody was chosen.');
      if (!conversation.can_add_members && !membership.isAdmin(conversation.id, caller.userId))
        throw forbidden('Only admins can add people here.');
      membership.join(conversation, people, caller.userId);
      return begin(conversation.id, caller.userId);
    }),
    route('GET', '/api/conversations/:id/participants/devices', ({ params, caller }) => {
      const { id } = membership.conversationFor(params.id as string, caller.userId);
      const devices = store.all<{ user_id: string; device_id: string }>(
        `SELECT keys.user_id, keys.device_id FROM members AS member JOIN signal_device_keys AS keys USING (user_id)
         WHERE member.conversation_id = ? ORDER BY keys.rowid`,
        id,
      );
      const people = new Map(
        membership.memberIds(id).map((userId) => [userId, { user_id: userId, devices: [] as { device_id: string }[] }]),
      );
      for (const device of devices) people.get(device.user_id)?.devices.push({ device_id: device.device_id });
      return { participants: [...people.values()] };
    }),
  ];
}
