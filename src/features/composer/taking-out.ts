import type { StoreApi } from 'zustand';
import { type ChatMedia, LONGEST_TEXT } from '@/chat/chat-message';
import type { ChatStoreApi } from '@/chat/store/chat-store';
import type { LocationData } from '@/messaging/places/location-service';
import { alerts } from '@/platform/system/alerts';
import { placeMessage, type SendSnapshot } from './send-to-each';
import type { SharedDataMetadata } from './shared-data';

/** What a composer holds beside the chat store. */
export type Extras = {
  location: LocationData | null;
  sharedData: SharedDataMetadata | null;
  /** the composer whose files are waited for before it is sent */
  waitsFor?: string;
};
type Composer = { store: ChatStoreApi; key: string; extras: StoreApi<Extras>; conversations: SendSnapshot['conversations'] };

/** Says so. What was written stays where it is. */
export function isTooLong({ length }: string): boolean {
  if (length <= LONGEST_TEXT) return false;
  const most = LONGEST_TEXT.toLocaleString();
  alerts.show(
    'Text too long',
    `A message takes ${most} characters, and this one has ${length.toLocaleString()}. Send it in parts, or as a file.`,
  );
  return true;
}

/** All that would leave now. */
export function contentsOf({ store, key, extras, conversations }: Composer) {
  const { getComposerText, getComposerMedia, getComposerReplyContext, getComposerForwardContext } = store.getState();
  const { location, sharedData } = extras.getState();
  return {
    composerKey: key,
    conversations,
    text: getComposerText(key).trim(),
    media: getComposerMedia(key),
    special: location && placeMessage(location),
    replyInfo: getComposerReplyContext(key),
    forwarded: getComposerForwardContext(key),
    messageMetadata: sharedData,
  } satisfies SendSnapshot;
}

/**
 * Empties the composer and gives what was in it, the GIF included. Nothing may wait between the two, or a second press on "Send" would send it
 * twice: so this isn't asynchronous, and reads nothing that was drawn. Gives nothing for what is too long, and fails when there is nothing.
 */
export function takeOut(composer: Composer, gif?: ChatMedia): SendSnapshot | undefined {
  const { store, key, extras, conversations } = composer;
  const contents = contentsOf(composer);
  const { text, special, forwarded } = contents;
  const media = gif ? [...contents.media, gif] : contents.media;
  if ((!text && !media.length && !special && !forwarded) || !conversations.length)
    throw new Error('Cannot send: no content or invalid composer key');
  if (isTooLong(text)) return undefined;
  const state = store.getState();
  state.clearComposerText(key);
  if (contents.media.length) state.setComposerMedia(key, []);
  if (contents.replyInfo) state.setComposerReplyContext(key, null);
  if (forwarded) state.setComposerForwardContext(key, null);
  state.setComposerLinkPreviews(key, []);
  extras.setState({ location: null, sharedData: null });
  return { ...contents, media };
}
