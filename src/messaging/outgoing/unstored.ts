import { onClearPersonalData } from '@/platform/basics/clearing-steps';
import { log } from '@/platform/basics/log';
import { openFastStore } from '@/platform/storage/fast-store';
import type { OutgoingMessage } from './message-input';

const STORE = 'unstored-messages';

/** A full or forbidden store only takes the safety away: as long as the app is open, nothing is lost. */
const inMemory = new Map<string, OutgoingMessage>();

onClearPersonalData('unstored messages', () => {
  inMemory.clear();
  openFastStore(STORE).clear();
});

/**
 * Messages that their writer has seen on the screen, but that the database doesn't hold yet. Storing takes a moment in which the app may
 * crash or be closed; this store takes them at once, and the next start brings them into the database.
 */
export const unstored = {
  keep(message: OutgoingMessage) {
    inMemory.set(message.id, message);
    attempt(() => openFastStore(STORE).write(message.id, JSON.stringify(message)));
  },
  drop(id: string) {
    inMemory.delete(id);
    attempt(() => openFastStore(STORE).remove(id));
  },

  /** Those of this person on this device, in the order of writing. */
  of({ userId, deviceId }: { userId: string; deviceId: string }): OutgoingMessage[] {
    const store = openFastStore(STORE);
    const messages = [...new Set([...inMemory.keys(), ...store.keys()])].flatMap((id) => {
      try {
        return [inMemory.get(id) ?? (JSON.parse(store.read(id) ?? 'null') as OutgoingMessage | null)];
      } catch {
        return [];
      }
    });
    return messages
      .filter((message) => message !== null)
      .filter(({ senderId, senderDeviceId }) => senderId === userId && senderDeviceId === deviceId)
      .sort((a, b) => (a.id < b.id ? -1 : 1));
  },
};

function attempt(step: () => void) {
  try {
    step();
  } catch (failure) {
    log.warn('A message is only in memory until it is stored:', failure);
  }
}
