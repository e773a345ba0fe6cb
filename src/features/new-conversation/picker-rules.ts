import type { ChatConversation, ChatParticipant } from '@/chat/chat-message';
import { isListed } from '@/chat/is-listed';
import { getParticipantDisplayName } from '@/chat/people-names';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import { fullName } from '@/data/people/full-name';
import { foldText } from '@/data/search/folding';
import type { SelectableUser } from './selectable-user';

export const MOST_MEMBERS = 100;

/** Reads the selection from the store at each tap: two quick taps would otherwise both start from what was drawn last. */
export function toggleParticipant(store: ChatStoreApi, user: SelectableUser | undefined) {
  if (!user) return;
  const { getParticipants, setParticipants } = store.getState();
  const selected = getParticipants() as SelectableUser[];
  if (selected.some(({ id }) => id === user.id)) setParticipants(selected.filter(({ id }) => id !== user.id));
  else if (selected.length < MOST_MEMBERS) setParticipants([...selected, user]);
}

/** Puts these people first. Whoever was picked while their records were on their way stays picked. */
export function preselect(store: ChatStoreApi, people: { id: string }[]) {
  const { getParticipants, setParticipants } = store.getState();
  const picked = (getParticipants() as SelectableUser[]).filter(({ id }) => people.every((user) => user.id !== id));
  setParticipants([...people, ...picked].slice(0, MOST_MEMBERS));
}

/** With whom the person has a direct conversation in their list. One that is out of sight, archived or left, opens again from here. */
export function directPartners(conversations: ChatConversation[], userId: string): Set<string> {
  const direct = conversations.filter((conversation) => conversation.type === 'direct' && isListed(conversation, userId, 'active'));
  const partners = direct.flatMap(({ participants = [] }) => participants.map((participant) => participant.userId));
  return new Set(partners.filter((id) => id !== userId));
}

const isMember = ({ status }: ChatParticipant) => status !== 'left' && status !== 'deleted';

/** Who has left can be added again, also after deleting what they had of the conversation. */
export const membersOf = (conversation: ChatConversation | null | undefined) =>
  new Set((conversation?.participants ?? []).filter(isMember).map(({ userId }) => userId));

/** Whether somebody who is in the conversation already has such a name. */
export function isMemberNamed(conversation: ChatConversation | null | undefined, query: string) {
  const sought = foldText(query);
  const namesOf = (one: ChatParticipant) => [getParticipantDisplayName(one), one.userAlias ?? '', fullName(one.contact ?? {})];
  return (conversation?.participants ?? []).some((one) => isMember(one) && namesOf(one).some((name) => foldText(name).includes(sought)));
}
