import { createStore } from 'zustand';
import { type ChatMedia, MOST_ATTACHMENTS } from '@/chat/chat-message';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import type { PickedFile } from '@/messaging/media/media-picking';
import { removeUnsent } from '@/messaging/media/unsent-files';
import { log } from '@/platform/basics/log';
import { workQueue } from '@/platform/basics/work-queue';
import { isOutOfRoom } from '@/platform/disk/no-room';
import { alerts } from '@/platform/system/alerts';

type Taking = {
  /** how much of it is here, from 0 to 1 */
  share: number;
  /** It waits for the person to make room. */
  hasNoRoom?: boolean;
};
type Composer = { store: ChatStoreApi; key: string };

/** The files that are on their way into a composer, by the id that they have there. */
export const takingIn = createStore<Record<string, Taking>>(() => ({}));

/** What the person is told of files that can't be taken, unless these say it themselves, and the log. */
export type Refusal = { title: string; message: string; complaint: string };

const runs = new Map<string, { file: PickedFile; refusal: Refusal; end: Promise<void> }>();
/** One after the other: they may be large. */
const inTurn = workQueue();

const tell = (id: string, taking: Taking) => takingIn.setState({ [id]: taking });
function forget(id: string) {
  runs.delete(id);
  takingIn.setState(({ [id]: _, ...others }) => others, true);
}

const mediaOf = ({ store, key }: Composer) => store.getState().getComposerMedia(key);
const setMedia = ({ store, key }: Composer, media: ChatMedia[]) => store.getState().setComposerMedia(key, media);
const has = (composer: Composer, wanted: string) => mediaOf(composer).some(({ id }) => id === wanted);

/** How many of these the message can still take along. The person reads that the others stay behind. */
function roomFor(composer: Composer, { length }: { length: number }): number {
  const room = Math.max(0, MOST_ATTACHMENTS - mediaOf(composer).length);
  if (length > room)
    alerts.show(
      'Too many attachments',
      `A message takes ${MOST_ATTACHMENTS} attachments along. The last ${length - room} that you chose are not among them: send them in another message.`,
    );
  return room;
}

/** What was picked has its place in the composer at once, and is an attachment as soon as this device has it. */
export function takeIn(composer: Composer, files: PickedFile[], refusal: Refusal) {
  const taken = files.slice(0, roomFor(composer, files));
  composer.store.getState().addComposerMedia(
    composer.key,
    taken.map(({ item }) => item),
  );
  void run(composer, taken, refusal);
}

/** Adds what this device has already made an attachment of. */
export function addMade(composer: Composer, items: ChatMedia[]) {
  const room = roomFor(composer, items);
  composer.store.getState().addComposerMedia(composer.key, items.slice(0, room));
  for (const item of items.slice(room)) void removeUnsent(item);
}

async function run(composer: Composer, files: PickedFile[], refusal: Refusal) {
  const complaints = new Set<string>();
  const ends = files.map((file) => {
    const { id } = file.item;
    tell(id, { share: 0 });
    const end = inTurn('files', () => take(composer, file)).catch((failure) => {
      log.error(refusal.complaint, failure);
      if (isOutOfRoom(failure) && has(composer, id)) return tell(id, { share: 0, hasNoRoom: true });
      forget(id);
      setMedia(
        composer,
        mediaOf(composer).filter((item) => item.id !== id),
      );
      complaints.add((failure as Error).message || refusal.message);
    });
    runs.set(id, { file, refusal, end });
    return end;
  });
  await Promise.all(ends);
  if (complaints.size) alerts.show(refusal.title, [...complaints].join('\n'));
  if (files.some(({ item }) => takingIn.getState()[item.id]?.hasNoRoom))
    alerts.show(
      'No room left on this device',
      'What you chose stays with your text, but can’t be sent until there is room. Please delete something you no longer need, then send it.',
    );
}

async function take(composer: Composer, { item: { id }, take }: PickedFile) {
  if (!has(composer, id)) return forget(id);
  const taken = await take((share) => tell(id, { share }));
  forget(id);
  if (!has(composer, id)) return removeUnsent(taken);
  setMedia(
    composer,
    mediaOf(composer).map((item) => (item.id === id ? { ...taken, id } : item)),
  );
}

/** The files in a composer that aren't all here. */
const unfinished = (composer: Composer) => mediaOf(composer).filter(({ id }) => takingIn.getState()[id]);
export const isTakingIn = (composer: Composer) => unfinished(composer).length > 0;

/** Ends when all that is in the composer is here, and gives whether it is. What has found no room is tried once more. */
export async function hasAll(composer: Composer): Promise<boolean> {
  const waiting = (hasNoRoom: boolean) =>
    unfinished(composer).flatMap(({ id }) => (Boolean(takingIn.getState()[id]?.hasNoRoom) === hasNoRoom ? (runs.get(id) ?? []) : []));
  const again = waiting(true);
  if (again[0])
    await run(
      composer,
      again.map(({ file }) => file),
      again[0].refusal,
    );
  // Others may have been chosen meanwhile.
  for (let next = waiting(false); next.length; next = waiting(false)) await Promise.all(next.map(({ end }) => end));
  return !isTakingIn(composer);
}
