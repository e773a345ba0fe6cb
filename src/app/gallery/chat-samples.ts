/*
 * Builds the fixed data that the chat topics render: a signed-in person, conversations, and
 * messages grouped by type and then by sample name. Small builders complete the rows, so a sample
 * states just what sets it apart. The ids of attachments carry meaning: knownFiles decides by
 * their prefix whether a file counts as on the device, on the server or missing. The progress
 * tables use these ids as keys too, so an id can't be changed on its own.
 */
import type { ChatConversation, ChatMessage } from '@/chat/chat-message';
import type { UserData } from '@/chat/user-data';
import { messageRows } from '@/data/messages/message-rows';
import type { MessageLink, MessageMedia, MessageType } from '@/data/schema/messages';
import type { KnownAttachments } from '@/messaging/media/attachments';
import { picture } from './Sample';

/**
 * One fixed instant for messages, receipts and the contact, so the data is the same at each start.
 */
const AT = '2026-05-14T09:41:00.000Z';
/**
 * Both the signed-in user's id and the conversation id of the sample messages. The mention
 * `@[Kim](gallery)` spells it out, so it has to change along with this.
 */
const OWN = 'gallery';
const ADA = 'ada';
const THREAD = '0197a3c2-0000-7000-8000-000000000001';

/**
 * The cast hides that the other fields of UserData are absent; code that reads one gets undefined.
 */
export const person = { _id: OWN, alias: 'Kim' } as UserData;

/**
 * Both participants are there whatever the type, so a group has two members as well. Ada alone has
 * a `contact`. Participant ids join conversation and user, as in `gallery-0 ada`, and so differ
 * from one conversation to the next.
 */
export const conversation = (id: string, type: ChatConversation['type'] = 'direct', name = 'Ada Byron') =>
  ({
    id,
    type,
    name,
    participants: [
      { id: `${id} ${OWN}`, userId: OWN, userAlias: 'Kim', status: 'active', joinedAt: '2026' },
      { id: `${id} ${ADA}`, userId: ADA, userAlias: 'Ada Byron', status: 'active', joinedAt: '2026', contact: { addedAt: AT } },
    ],
  }) as ChatConversation;

/**
 * Counts for the life of the module. The samples are built once, on import, so the first of them
 * is `gallery-message-0`, and no two messages share an id unless one is given.
 */
let written = 0;
/**
 * Media and links may be partial too, since `message` fills in their missing fields.
 */
type Given = Partial<Omit<ChatMessage, 'media' | 'links'>> & { media?: Partial<MessageMedia>[]; links?: Partial<MessageLink>[] };

/**
 * Given fields are spread after the defaults and win over them, which is how `own` replaces the
 * sender. The four lists come after the completed row and are arrays even when nothing was given.
 */
function message({ media = [], links = [], ...given }: Given): ChatMessage {
  const id = `gallery-message-${written++}`;
  // Shared by the message's media and links, and spread before the item's own fields so that those
  // win. An attachment without an id would be named by message and index, such as
  // `gallery-message-7-0`; knownFiles would count it as on the server.
  const place = { messageId: id, conversationId: OWN, createdAt: AT };
  return {
    ...messageRows.complete({ id, conversationId: OWN, senderId: ADA, createdAt: AT, updatedAt: AT, ...given }),
    reactions: given.reactions ?? [],
    readReceipts: given.readReceipts ?? [],
    media: media.map((item, at) => ({ id: `${id}-${at}`, name: 'file', size: 0, ...place, ...item }) as MessageMedia),
    links: links.map((link, at) => ({ id: `${id}-link-${at}`, url: 'https://mivra.example/hike', ...place, ...link }) as MessageLink),
  };
}

const own = (given: Given) => message({ senderId: OWN, ...given });
const readBy = (userId: string) => [{ id: userId, messageId: '', userId, userName: null, readAt: AT, conversationId: OWN }];
/**
 * Index 0 is falsy, so the first reaction is the signed-in user's and the rest are Ada's: 👍 and 🎉
 * come from `gallery` and `ada`. The emoji doubles as the id, so one call shouldn't get the same
 * emoji twice.
 */
const reactions = (...emojis: string[]) =>
  emojis.map((emoji, at) => ({
    id: emoji,
    messageId: '',
    userId: at ? ADA : OWN,
    userName: 'Ada',
    emoji,
    conversationId: OWN,
    createdAt: AT,
  }));

const photo = (id: string): Partial<MessageMedia> => ({
  id,
  name: 'lake.jpg',
  type: 'image/jpeg',
  size: 2_400_000,
  metadata: { width: 900, height: 900 },
});
/**
 * Keeps the photo's size and metadata, so the video is 900 by 900 too and has no duration.
 */
const video = (id: string): Partial<MessageMedia> => ({ ...photo(id), name: 'lake.mp4', type: 'video/mp4' });
const gif = (id: string): Partial<MessageMedia> => ({ id, name: 'wave.gif', type: 'image/gif', url: picture, metadata: { isGif: true } });
const paper = (id: string): Partial<MessageMedia> => ({ id, name: 'What to bring.docx', type: 'application/msword', size: 84_000 });
/**
 * Forty values from 0.2 to 0.9: the sine's absolute value, 0 to 1, is scaled by 0.7 and raised by
 * 0.2. The first is 0.2, and the one at index 5 is about 0.2 + 0.7 × 0.995 = 0.9. A formula,
 * unlike random numbers, gives the same shape at each start.
 */
const waveform = Array.from({ length: 40 }, (_, at) => 0.2 + 0.7 * Math.abs(Math.sin(at / 3)));
const note = (id: string): Partial<MessageMedia> => ({
  id,
  name: '',
  type: 'audio/mp4',
  size: 9000,
  metadata: { duration: 12, waveform },
});
/**
 * Takes the place of a photo's whole metadata, so the photos that use it have no width or height.
 */
const LOCKED = { e2eeAttachment: { key: 'a', iv: 'b', digest: 'c' } };

/** Every kind of message, in the states that it can be in. */
export const messages: Record<MessageType, Record<string, ChatMessage[]>> = {
  text: {
    'Text on its way': [
      own({ content: 'Sending', status: 'sending' }),
      own({ content: 'Sent' }),
      own({ content: 'Delivered', deliveredAt: AT }),
      own({ content: 'Read', deliveredAt: AT, readReceipts: readBy(ADA) }),
      own({ content: 'This one could not be sent', status: 'failed' }),
    ],
    'Text that came': [
      message({ content: 'See you at the station, platform four. I bring the map, and somebody should think of the bread.' }),
      message({ content: 'At nine, @[Kim](gallery)?', isEdited: true }),
      message({ content: '🌻🌻' }),
      message({ content: 'Forwarded', forwardCount: 1 }),
      message({ content: 'With answers of its own', threadInfo: { threadID: THREAD, replyCount: 2 } }),
      message({ content: 'Who is in?', reactions: reactions('👍', '🎉') }),
    ],
    Answers: [
      message({ content: 'I do', replyToMessageId: 'gone', replySenderName: 'Kim', replyPreview: 'Who brings the map?' }),
      own({ content: 'Lovely', replyToMessageId: 'gone', replySenderName: 'Ada Byron', replyPreview: 'Photo' }),
    ],
    'Taken back': [message({ deletedAt: AT, isDeletedForAll: true }), own({ deletedAt: AT, isDeletedForAll: true })],
    Links: [
      message({ content: 'https://mivra.example/hike', links: [{ status: 'pending' }] }),
      own({
        content: 'https://mivra.example/hike',
        links: [{ status: 'extracted', title: 'Around the lake', description: 'Eleven kilometres, mostly flat, with a café half way.' }],
      }),
    ],
  },
  media: {
    'Photos and videos': [
      message({ type: 'media', media: [photo('here')] }),
      own({ type: 'media', content: 'Three of them', media: [photo('here-2'), video('here-3'), photo('here-4')] }),
      own({ type: 'media', status: 'sending', media: [photo('sending')] }),
    ],
    'Many, and a GIF': [
      message({ type: 'media', media: ['a', 'b', 'c', 'd', 'e', 'f'].map((name) => photo(`here-${name}`)) }),
      own({ type: 'media', media: [gif('here-8')] }),
    ],
    'Photos that aren’t here': [
      message({ type: 'media', media: [{ ...photo('server'), metadata: LOCKED }] }),
      message({ type: 'media', media: [{ ...photo('coming'), metadata: LOCKED }] }),
      message({ type: 'media', media: [photo('missing')] }),
    ],
    Documents: [
      message({ type: 'media', media: [paper('here-5')] }),
      message({ type: 'media', media: [paper('server-2')] }),
      message({ type: 'media', media: [paper('missing-2')] }),
    ],
    'Voice notes': [
      message({ type: 'media', media: [note('here-6')] }),
      own({ type: 'media', media: [note('here-7')] }),
      message({ type: 'media', media: [note('server-3')] }),
      message({ type: 'media', media: [note('missing-3')] }),
    ],
  },
  location: {
    Places: [
      message({ type: 'location', locationData: { latitude: 59.3293, longitude: 18.0686, accuracy: 12, address: 'Skeppsbron 1' } }),
      own({ type: 'location' }),
    ],
  },
  unknown: { 'From a later version': [message({ type: 'unknown' }), own({ type: 'unknown' })] },
};

/** What this device is said to know of the attachments above, by how their ids begin. */
export function knownFiles(): KnownAttachments {
  // Goes from kinds to samples to messages and collects their media in one flat list. Messages
  // without attachments add nothing to it.
  const all = Object.values(messages).flatMap((kind) =>
    Object.values(kind)
      .flat()
      .flatMap(({ media = [] }) => media),
  );
  // The order of the tests matters. `missing-2` leaves at the first; `server-2` and `coming` leave
  // at the second, as would an id with any new prefix; `here-a` and `sending` reach the last and
  // are available. Images there get the picture as their address, while other types get an empty
  // data address and have the picture only as preview.
  const files = all.map(({ id, type }) => {
    if (id.startsWith('missing')) return [id, { availability: 'missing' }];
    if (!id.startsWith('here') && !id.startsWith('sending')) return [id, { availability: 'server', preview: '' }];
    return [id, { availability: 'available', address: type.startsWith('image') ? picture : 'data:,', preview: picture }];
  });
  // `coming` counts as on the server and has a download at 40 besides, which sets it apart from
  // `server`. Of two equal ids `fromEntries` keeps the last, so ids have to be distinct across all
  // samples.
  return { files: Object.fromEntries(files), downloads: { coming: 40 } };
}

/**
 * The key is the id of the photo in the message with status `sending`.
 */
export const sending = { sending: 65 };
