import type { HistoryRecord } from '@/data/messages/history';
import type { Message, MessageLink, MessageMedia } from '@/data/schema/messages';
import { clock } from '@/platform/basics/clock';
import { isId } from '@/platform/basics/ids';
import { isRecord } from '@/platform/basics/is-record';
import { isFromOwnServices } from '@/platform/basics/settings';
import { fromBase64 } from '@/platform/crypto/base64';
import { fileNameOf } from '@/platform/disk/file-name';
import { measuresOf } from '@/platform/media/picture-measures';
import { LONGEST_TEXT, MOST_ATTACHMENTS } from './chat-message';
import { count, data, type Fields, fitting, flag, id, isWebAddress, moment, oneOf, type Reader, records, text } from './clean-values';
import { isKnown, kindOf, mayBeKind } from './message-kinds';

/** A message of another device with nothing in it but what may come from there. A field that it didn't carry is absent. */
export type IncomingMessage = Partial<Omit<Message, 'id' | 'conversationId' | 'senderId' | 'createdAt'>> &
  Pick<Message, 'id' | 'conversationId' | 'senderId' | 'createdAt'> & { media?: IncomingMedia[] };
export type IncomingMedia = Pick<MessageMedia, 'id' | 'name' | 'url' | 'type' | 'size' | 'status' | 'metadata'> & { createdAt?: string };

/** A page's picture comes in as the small copy that was made when the page was read. Its address would tell the site who looks at it. */
const COPY = 'data:image/jpeg;base64,';
/** Such copies are 160 points wide. What is small in a file may fill the memory as soon as it is drawn. */
const MOST_POINTS = 512 ** 2;

function isPictureCopy(value: unknown) {
  if (typeof value !== 'string' || value.length > LONGEST_TEXT || !value.startsWith(COPY)) return false;
  try {
    const { width, height } = measuresOf(fromBase64(value.slice(COPY.length))) ?? { width: 0, height: 0 };
    return width > 0 && height > 0 && width * height <= MOST_POINTS;
  } catch {
    return false;
  }
}

/** Pictures are fetched as soon as they are seen. */
const mayBeFetched = (value: unknown): value is string => typeof value === 'string' && isFromOwnServices(value);

const isForeignGif = (item: Fields) =>
  isRecord(item.metadata) && item.metadata.isGif === true && isWebAddress(item.url) && !mayBeFetched(item.url);

/** A GIF that lies elsewhere is a link, which opens when its reader presses it. */
function withLinks(message: IncomingMessage, media: unknown): IncomingMessage {
  const links = Array.isArray(media) ? media.filter(isRecord).filter(isForeignGif) : [];
  if (!links.length || !message.media) return message;
  const left = message.media.filter(({ id }) => !links.some((link) => link.id === id));
  const content = fitting([message.content, ...links.map(({ url }) => url)].filter(Boolean).join('\n'));
  return { ...message, type: left.length ? message.type : 'text', content, media: left };
}

const DAY = 86_400_000;
/** Rows are ordered by it as text. What claims to be of another day to come would stand below all that is written until then. */
const dateOfWriting: Reader<string> = (value) => {
  const time = Date.parse(moment(value) ?? '');
  return Number.isNaN(time) ? undefined : new Date(time > clock.shared() + DAY ? clock.shared() : time).toISOString();
};

const edits: Reader<Message['editHistory'] & object> = (value) =>
  records(value)?.flatMap(({ content, editedAt }) =>
    typeof content === 'string' && typeof editedAt === 'number' ? { content, editedAt } : [],
  );

const attachments: Reader<IncomingMedia[]> = (value) => {
  if (!Array.isArray(value)) return undefined;
  return value
    .slice(0, MOST_ATTACHMENTS)
    .filter(isRecord)
    .flatMap((item) => {
      const type = text(item.type);
      if (!isId(item.id) || !type) return [];
      const createdAt = moment(item.createdAt);
      const { previewUrl, ...metadata } = data(item.metadata) ?? {};
      return {
        id: item.id,
        type,
        name: fileNameOf(text(item.name) ?? ''),
        url: mayBeFetched(item.url) ? item.url : '',
        size: count(item.size) ?? 0,
        status: oneOf('pending', 'uploading', 'uploaded')(item.status) ?? 'uploaded',
        metadata: mayBeFetched(previewUrl) ? { ...metadata, previewUrl } : metadata,
        ...(createdAt && { createdAt }),
      };
    });
};

export type IncomingLink = Pick<MessageLink, 'id' | 'url' | 'status' | 'createdAt'> & Partial<MessageLink>;

/** The previews that another of the person's own devices has fetched. */
export function cleanLinks(value: unknown): IncomingLink[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isRecord).flatMap((link) => {
    const createdAt = moment(link.createdAt);
    if (!isId(link.id) || !isWebAddress(link.url) || !createdAt) return [];
    const texts = ['title', 'description', 'siteName'].map((name) => [name, text(link[name]) ?? null]);
    const status = oneOf('pending', 'extracted', 'failed')(link.status) ?? 'pending';
    return {
      ...Object.fromEntries(texts),
      imageUrl: isPictureCopy(link.imageUrl) ? (link.imageUrl as string) : null,
      faviconUrl: isWebAddress(link.faviconUrl) ? (link.faviconUrl as string) : null,
      id: link.id,
      url: link.url as string,
      status,
      metadata: data(link.metadata) ?? {},
      createdAt,
    };
  });
}

type Readers = { [Field in keyof IncomingMessage]?: Reader<NonNullable<IncomingMessage[Field]>> };

/** What devices note of a message of whatever kind. Counts and marks that one keeps for itself aren't among them. */
const noted: Readers = {
  isEdited: flag,
  editHistory: edits,
  metadata: data,
  deletedAt: moment,
  isDeletedForAll: flag,
  readAt: moment,
  deliveredAt: moment,
  updatedAt: moment,
  status: oneOf('sending', 'sent', 'delivered', 'read', 'failed'),
  statusUpdatedAt: moment,
  isPinned: flag,
  pinnedAt: moment,
  pinnedBy: id,
  senderDeviceId: id,
  forwardCount: count,
};

/** What is said in a message of any kind that is known. */
const said: Readers = {
  content: text,
  mentions: records,
  threadInfo: data,
  replyToMessageId: id,
  replyPreview: text,
  replySenderName: text,
  replyMedia: attachments as Reader<Fields[]>,
  replyMediaIndex: count,
  media: attachments,
};

function read(readers: Readers, value: Fields): Fields {
  const clean: Fields = {};
  for (const field in readers) {
    // Most fields of most messages are empty, and there may be a million of these.
    const found = value[field] == null ? undefined : readers[field as keyof Readers]?.(value[field]);
    if (found !== undefined) clean[field] = found;
  }
  return clean;
}

/** Where its words stand: a device that didn't know the kind has kept them as they came. */
const wordsOf = (message: Fields) => (message.type === 'unknown' && isRecord(message.details) ? message.details : message);

/**
 * Everything that another device has written passes here right after decoding: live, in a push, from history. Gives nothing for what
 * is no message. An empty field and one of a wrong kind are left out, so that they change nothing that is stored.
 */
export function cleanIncoming(value: unknown): IncomingMessage | undefined {
  if (!isRecord(value)) return undefined;
  const { id, conversationId, senderId } = value;
  const createdAt = dateOfWriting(value.createdAt);
  const words = wordsOf(value);
  const type = words.type ?? 'text';
  if (!isId(id) || !isId(conversationId) || !isId(senderId) || !createdAt || !mayBeKind(type)) return undefined;
  const message = { id, conversationId, senderId, createdAt, ...read(noted, value) };
  if (isKnown(type)) {
    const kept = words === value ? {} : { details: null };
    return withLinks({ ...message, type, ...kept, ...read(said, words), ...read(kindOf(type).fields, words) }, words.media);
  }
  const rest = Object.entries(words).filter(([field]) => !(field in message || field in noted));
  return { ...message, type: 'unknown', details: data(Object.fromEntries(rest)) };
}

/** A message with all that the device that kept it had of it. */
export function cleanStored(value: unknown): HistoryRecord | undefined {
  const message = cleanIncoming(value);
  if (!message || !isRecord(value)) return undefined;
  return { ...message, links: message.type === 'unknown' ? [] : cleanLinks(wordsOf(value).links) };
}

/** What may not come in from another device doesn't leave this one either: where its files lie. */
export function withoutLocalFiles<Outgoing extends Pick<Message, 'replyMedia' | 'metadata'> & { media?: unknown }>(
  message: Outgoing,
): Outgoing {
  const { media, replyMedia, metadata, content, type } = cleanIncoming(message) ?? {};
  return { ...message, media, replyMedia, metadata, ...(content && { content, type }) };
}
