import type { EMPTIED } from '@/data/messages/message-copies';
import type { Message, MessageType } from '@/data/schema/messages';
import { isRecord } from '@/platform/basics/is-record';
import { data, type Fields, type Reader, text } from './clean-values';
import type { SendingRight } from './group-rights';
import { mediaSummary, type SummedUp } from './media-summary';

type Described = { content?: string | null; media?: SummedUp[] | null };

/** The columns that only some kinds fill: a deletion empties them. */
type OwnColumn = Exclude<keyof typeof EMPTIED, 'content' | 'editHistory'>;

/** The kinds of which each is sent in a way of its own, and not as a text with attachments. */
export type SpecialKind = Exclude<MessageType, 'text' | 'media' | 'unknown'>;

type Kind = {
  /** What only this kind carries, each column with what it takes from another device. */
  fields: { [Column in OwnColumn]?: Reader<NonNullable<Message[Column]>> };
  /** the message in one line, where it has no words */
  preview(message: Described): string;
  /** what an answer quotes of it beside its attachments */
  quote(message: Described): string;
};

const place: Reader<Fields> = (value) => {
  const { latitude, longitude } = isRecord(value) ? value : {};
  return Number.isFinite(latitude) && Number.isFinite(longitude) ? data(value) : undefined;
};

/** for a kind that is called the same whatever is in it */
const named = (name: string) => ({ preview: () => name, quote: () => name });

const written = {
  fields: {},
  preview: ({ media }: Described) => mediaSummary(media),
  quote: ({ content }: Described) => content ?? '',
};

/** All that differs between the kinds of messages, but for what is drawn: that stands in `features/message/box/own-parts.tsx`. */
export const MESSAGE_KINDS = {
  text: written,
  media: written,
  location: { right: 'canSendMessages', fields: { locationType: text, locationData: place }, ...named('Location') },
  unknown: { fields: { details: data }, ...named('Update Mivra to see this message') },
} satisfies Record<MessageType, Kind> & Record<SpecialKind, { right: SendingRight }>;

/** What travels encrypted as well and is no message: handed over as one, it would be kept like one. */
const OTHERS = ['edit', 'history'];

/** Whether a message can be of this kind, maybe in a later version. */
export const mayBeKind = (type: unknown): type is string =>
  typeof type === 'string' && /^[\w-]{1,40}$/.test(type) && !OTHERS.includes(type);

/** Whether this version can read messages of this kind. */
export const isKnown = (type: string): type is MessageType => type !== 'unknown' && Object.hasOwn(MESSAGE_KINDS, type);

export const kindOf = (type?: string | null): Kind =>
  type && Object.hasOwn(MESSAGE_KINDS, type) ? MESSAGE_KINDS[type as MessageType] : MESSAGE_KINDS.text;

export type OwnFields = Pick<Partial<Message>, OwnColumn>;

/** What only its kind carries of a message. */
export const ownFields = (message: Pick<Message, 'type'> & OwnFields): OwnFields =>
  Object.fromEntries(Object.keys(kindOf(message.type).fields).map((column) => [column, message[column as OwnColumn]]));
