import type { ChatMessage } from '@/chat/chat-message';
import { formatDay } from '@/chat/formats';
import { timeOf } from '@/chat/message-order';
import { clock } from '@/platform/basics/clock';
import { madeAt } from '@/platform/basics/ids';

/** The time of day in the form "9:05 PM", whatever language the device speaks. */
export function formatMessageTime(createdAt: string): string {
  const date = new Date(createdAt);
  if (Number.isNaN(date.getTime())) return '';
  const hour = date.getHours();
  return `${hour % 12 || 12}:${String(date.getMinutes()).padStart(2, '0')} ${hour < 12 ? 'AM' : 'PM'}`;
}

/** so long a message may be on its way without a word about it */
const ON_ITS_WAY_MS = 120_000;
/** What was written within this time may have been held back together, as in a tunnel. */
const TOGETHER_MS = 600_000;
const lagOf = ({ id, createdAt }: ChatMessage) => timeOf(createdAt) - (madeAt(id) ?? timeOf(createdAt));

/**
 * When a message came, and when it was written if that was another time: then an answer may stand below a question that its writer didn't know.
 * The server sets the dates, but the time in the id is the writer's own, and a text opens only under its id. A clock that always goes wrong
 * says nothing, so the writer's other messages are looked at as well; `ahead` is how far it is known to be wrong.
 */
export function timesOf(message: ChatMessage, around: ChatMessage[] = [], ahead = 0): string {
  const came = formatMessageTime(message.createdAt);
  const lag = lagOf(message);
  if (Math.abs(lag) < ON_ITS_WAY_MS) return came;
  const writtenAt = timeOf(message.createdAt) - lag;
  const isByTheSame = ({ id, senderDeviceId }: ChatMessage) =>
    senderDeviceId === message.senderDeviceId && Math.abs((madeAt(id) ?? writtenAt) - writtenAt) > TOGETHER_MS;
  const [usual = -ahead] = around
    .filter(isByTheSame)
    .map(lagOf)
    .sort((a, b) => Math.abs(a) - Math.abs(b));
  if (Math.abs(lag - usual) < ON_ITS_WAY_MS) return came;
  const written = new Date(writtenAt);
  // Nobody has written it yet: the writer's clock is fast.
  if (written.getTime() > clock.now()) return came;
  const isSameDay = written.toDateString() === new Date(message.createdAt).toDateString();
  return `${came}, written ${isSameDay ? '' : `${formatDay(written)}, `}${formatMessageTime(written.toISOString())}`;
}
