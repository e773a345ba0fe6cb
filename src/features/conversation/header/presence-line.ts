import type { ChatConversation } from '@/chat/chat-message';
import { getParticipantDisplayName } from '@/chat/people-names';
import { clock } from '@/platform/basics/clock';
import { compareNames } from '@/platform/basics/compare-names';
import type { PresenceEntry } from '@/realtime/conversations/presence';

const timeOfDay = { hour: 'numeric', minute: 'numeric' } as const;
/** Written as beside the messages. */
const inCapitals = (time: string) => time.replace(/[ap]m$/, (half) => half.toUpperCase());

function lastSeen(at: Date | string | null | undefined): string {
  const seen = new Date(at ?? Number.NaN);
  if (Number.isNaN(seen.getTime())) return '';
  if (seen.toDateString() === new Date(clock.now()).toDateString())
    return `Last seen today, ${inCapitals(seen.toLocaleTimeString('en-in', timeOfDay))}`;
  return `Last seen ${inCapitals(seen.toLocaleString('en-in', { weekday: 'short', ...timeOfDay }))}`;
}

/** What stands under a conversation's name: how the other one is, or who is in it. */
export function presenceLine(
  conversation: ChatConversation,
  userId: string | undefined,
  presenceOf: (userId: string) => PresenceEntry | undefined,
): string {
  const others = (conversation.participants ?? []).filter((person) => person.userId !== userId && person.status === 'active');
  if (conversation.type !== 'direct') {
    const online = others.filter((person) => presenceOf(person.userId)?.status === 'online').length;
    if (online) return `${online} online`;
    return ['You', ...others.map(getParticipantDisplayName).sort(compareNames)].join(', ');
  }
  const [other] = others;
  if (!other || others.length > 1) return '';
  const presence = presenceOf(other.userId);
  if (presence?.status === 'online') return 'Online';
  return lastSeen(presence?.lastSeen ?? other.lastReadAt);
}
