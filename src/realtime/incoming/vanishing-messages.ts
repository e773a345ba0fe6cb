import { findVanishing } from '@/data/messages/vanishing-messages';
import type { OwnDevice } from '@/device/own-device';
import { hideMessages } from '@/device/shown-messages';
import { clock } from '@/platform/basics/clock';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { singleFlight } from '@/platform/basics/single-flight';

/** The shortest time that a group can choose is five of these. */
const SOON_MS = 1000;
/** Whoever writes a message says how long it stays. A timer for more than 25 days would run out at once, again and again. */
const LONGEST_TIMER_MS = 86_400_000;

/**
 * Messages that delete themselves go when their time is over, also where nobody can be told by the server. Gives back the function that
 * ends it.
 */
export function followVanishing(device: OwnDevice): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let at = Number.POSITIVE_INFINITY;
  const lookAt = (time: number) => {
    if (time >= at) return;
    clearTimeout(timer);
    at = time;
    const next = () => void look().catch((failure) => log.warn('Messages delete themselves later:', failure));
    timer = setTimeout(next, Math.min(at - clock.shared(), LONGEST_TIMER_MS));
  };
  const look = singleFlight(async () => {
    at = Number.POSITIVE_INFINITY;
    const waiting = await findVanishing(device.instance.powerSync);
    const over = waiting.filter(({ due }) => due <= clock.shared());
    for (const conversationId of new Set(over.map((message) => message.conversationId))) {
      const ids = over.filter((message) => message.conversationId === conversationId).map(({ id }) => id);
      await device.messages.hardDeleteMessages(ids);
      hideMessages(device, conversationId, ids);
    }
    const [next] = waiting.slice(over.length);
    if (next) lookAt(next.due);
  });
  const stop = events.on('textsStored', () => lookAt(clock.shared() + SOON_MS));
  lookAt(clock.shared());
  return () => {
    stop();
    clearTimeout(timer);
  };
}
