import { compareNames } from '@/platform/basics/compare-names';
import { fewMarks } from '@/platform/basics/few-marks';
import type { ChatConversation, ChatParticipant } from './chat-message';

type Person = { alias?: string | null; avatarUrl?: string | null };

/** A server's copy of a participant may carry the person's own record beside the contact. */
type Participant = Pick<ChatParticipant, 'userId' | 'userAlias' | 'userAvatar'> & {
  status?: ChatParticipant['status'];
  contact?: Person | null;
  user?: Person | null;
};
type Conversation = Pick<ChatConversation, 'name' | 'type' | 'avatar'> & { participants?: Participant[] };
type Maybe<Value> = Value | null | undefined;

const LONGEST_NAME = 100;

/** A name as lists, titles and sentences take it. Nobody's needs more room, whatever others call themselves or their groups. */
export function shortName(name: string, longest = LONGEST_NAME): string {
  if (name.length <= longest) return name;
  const signs = [...fewMarks(name.slice(0, 10 * longest))];
  return signs.length > longest ? `${signs.slice(0, longest).join('')}…` : signs.join('');
}

export const getParticipantDisplayName = (participant: Maybe<Participant>): string =>
  shortName(participant?.contact?.alias || participant?.userAlias || participant?.user?.alias || 'Unknown User');

const LONGEST_IN_LINE = 32;

/**
 * In a line of the app's own, as "Mara is typing". Whom the person hasn't saved is called what the server says: longer than names are, that
 * would be a sentence. Nothing for whoever isn't there.
 */
export function nameInLine(people: Participant[] = [], id: unknown): string | undefined {
  const person = people.find(({ userId }) => userId === id);
  return (
    person && (person.contact?.alias ? getParticipantDisplayName(person) : shortName(getParticipantDisplayName(person), LONGEST_IN_LINE))
  );
}

export const getParticipantDisplayAvatar = (participant: Maybe<Participant>): string | null =>
  participant?.contact?.avatarUrl || participant?.userAvatar || participant?.user?.avatarUrl || null;

export const getParticipantName = (conversation: Maybe<Conversation>, userId: string): string =>
  conversation ? getParticipantDisplayName(conversation.participants?.find((one) => one.userId === userId)) : 'Conversation not found';

const isThere = ({ status }: Participant) => !status || status === 'active';

/**
 * The conversation's own name, or those of the others who are in it, which stay in their order whoever comes and leaves. Two people
 * always go by their own: whoever could name their conversation would pass for somebody else.
 */
export function getConversationName(conversation: Maybe<Conversation>, currentUserId: Maybe<string>): string | undefined {
  const isForTwo = conversation?.type === 'direct' && conversation.participants?.length;
  if (conversation?.name?.trim() && !isForTwo) return shortName(conversation.name);
  if (!conversation?.participants) return undefined;
  const others = conversation.participants.filter(({ userId }) => userId !== currentUserId);
  if (conversation.type === 'direct') return others.map(getParticipantDisplayName).join(', ');
  const names = others.filter(isThere).map(getParticipantDisplayName);
  return ['you', ...names.sort(compareNames)].join(', ');
}

export function getConversationAvatar(conversation: Maybe<Conversation>, currentUserId: Maybe<string>): string | null {
  if (!conversation) return null;
  if (conversation.type !== 'direct') return conversation.avatar;
  return getParticipantDisplayAvatar(conversation.participants?.find(({ userId }) => userId !== currentUserId));
}

/** The avatar as an image source, in the form in which the avatar component takes its addresses. @public */
export function getConversationAvatarURI(conversation: Maybe<Conversation>, currentUserId: Maybe<string>): { uri: string } | undefined {
  const avatar = getConversationAvatar(conversation, currentUserId);
  return avatar ? { uri: `/${avatar}` } : undefined;
}

/** In Hindi and its neighbours this sign joins two consonants into one letter. */
const JOINS = '[\\u094d\\u09cd\\u0a4d\\u0acd\\u0b4d\\u0c4d\\u0ccd\\u0d4d\\u0dca\\u1039\\u17d2]\\u200d?\\p{Lo}';
// A flag takes two signs; an emoji its skin tone and what is joined to it; a letter its accents.
const SIGN = `(?:\\p{Regional_Indicator}{2}|.(?:${JOINS}|\\p{M}|\\p{Emoji_Modifier}|[\\u{e0020}-\\u{e007f}]|\\u200d\\p{Extended_Pictographic}){0,8})`;
const FIRST_SIGN = new RegExp(`^${SIGN}`, 'su');
const SIGNS = new RegExp(SIGN, 'gsu');
const LONGEST_SIGN = 40;

/** What a reader takes for the first sign of a text, as a capital where there is one. */
export const firstSign = (text: string) => (FIRST_SIGN.exec(text)?.[0] ?? '').toUpperCase();

/** What goes with one press of a delete key. */
export const lastSign = (text: string) => text.slice(-LONGEST_SIGN).match(SIGNS)?.at(-1) ?? '';

/** The first letters of the first and the last word. */
export function getInitials(name: Maybe<string>): string {
  const words = (name ?? '').trim().split(' ');
  const ends = words.length > 1 ? [words[0], words.at(-1)] : words;
  return ends.map((word) => firstSign(word ?? '')).join('');
}
