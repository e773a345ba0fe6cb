/*
 * Reads and changes what is being prepared in each composer: text, attachments, draft, reply,
 * forward, edit and link previews. Each of these is a map by composer key, and both reading and
 * writing check the key first. A refused key gives the reader a default and leaves the state as it
 * was. A write exchanges only the entry of its own key, so other composers keep their values and
 * aren't drawn anew.
 */
import { clock } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { type ChatMedia, MOST_ATTACHMENTS } from '../chat-message';
import type { ForwardContext } from '../forward-context';
import {
  type Change,
  type ChatState,
  type ComposerEditContext,
  type ComposerLinkPreview,
  type ComposerReplyContext,
  drop,
  EMPTY_ARRAY,
  put,
} from './chat-state';
import { isValidComposerKey } from './composer-keys';

/**
 * Logs a refused key instead of throwing, so a wrong key costs a warning and not the screen.
 */
function accepts(key: string): boolean {
  if (isValidComposerKey(key)) return true;
  log.warn('Invalid composer key provided:', key);
  return false;
}

/** What a person is preparing, by composer key. Menus, swipes and viewers fill composers that they don't own. */
export function composerActions(set: Change<ChatState>, get: () => ChatState) {
  // An empty key gives the default without a warning. The fallback applies to null and undefined
  // only, so a stored empty text comes back as it is.
  const read = <Value>(key: string, pick: (state: ChatState) => Value | undefined | null, missing: Value): Value =>
    key && accepts(key) ? (pick(get()) ?? missing) : missing;
  // The next state is worked out inside set from the current one, so two additions in a row both
  // count.
  const change = (key: string, next: (state: ChatState) => Partial<ChatState>) => {
    if (key && accepts(key)) set(next);
  };
  // A new empty array does no harm here, as callers only spread, filter or copy it. The getters
  // use the shared one, whose identity readers compare.
  const mediaOf = (state: ChatState, key: string) => state.composerMedia[key] ?? [];

  return {
    getComposerMedia: (key: string) => read<ChatMedia[]>(key, (s) => s.composerMedia[key], EMPTY_ARRAY),
    getComposerText: (key: string) => read(key, (s) => s.composerTexts[key], ''),
    getComposerReplyContext: (key: string) => read<ComposerReplyContext | null>(key, (s) => s.composerReplyContext[key], null),
    getComposerForwardContext: (key: string) => read<ForwardContext | null>(key, (s) => s.composerForwardContext[key], null),
    getComposerEditContext: (key: string) => read<ComposerEditContext | null>(key, (s) => s.composerEditContext[key], null),
    getComposerLinkPreviews: (key: string) => read<ComposerLinkPreview[]>(key, (s) => s.composerLinkPreviews[key], EMPTY_ARRAY),

    setComposerMedia: (key: string, media: ChatMedia[]) => change(key, (s) => ({ composerMedia: put(s.composerMedia, key, media) })),
    // What is there comes first, so anything beyond the limit is cut from the newly added end.
    // Were the limit 10, eight held and four added would keep two of the four.
    addComposerMedia: (key: string, media: ChatMedia[]) =>
      change(key, (s) => ({ composerMedia: put(s.composerMedia, key, [...mediaOf(s, key), ...media].slice(0, MOST_ATTACHMENTS)) })),
    // An id that isn't there removes nothing, though the list is still a new array.
    removeComposerMediaItem: (key: string, mediaId: string) =>
      change(key, (s) => ({
        composerMedia: put(
          s.composerMedia,
          key,
          mediaOf(s, key).filter(({ id }) => id !== mediaId),
        ),
      })),
    setComposerText: (key: string, text: string) => change(key, (s) => ({ composerTexts: put(s.composerTexts, key, text) })),
    // Takes the key out of the map, after which getComposerText answers with an empty text. The
    // draft is a separate map and stays.
    clearComposerText: (key: string) => change(key, (s) => ({ composerTexts: drop(s.composerTexts, key) })),
    // Doesn't touch composerTexts. The time comes from clock, as a new Date for each saved draft.
    setComposerDraft: (key: string, text: string) =>
      change(key, (s) => ({ composerDrafts: put(s.composerDrafts, key, { text, timestamp: new Date(clock.now()) }) })),
    setComposerReplyContext: (key: string, context: ComposerReplyContext | null) =>
      change(key, (s) => ({ composerReplyContext: put(s.composerReplyContext, key, context) })),
    setComposerForwardContext: (key: string, context: ForwardContext | null) =>
      change(key, (s) => ({ composerForwardContext: put(s.composerForwardContext, key, context) })),
    setComposerEditContext: (key: string, context: ComposerEditContext | null) =>
      change(key, (s) => ({ composerEditContext: put(s.composerEditContext, key, context) })),
    // Leaves null under the key rather than removing it; getComposerEditContext answers null
    // either way.
    clearComposerEditContext: (key: string) => change(key, (s) => ({ composerEditContext: put(s.composerEditContext, key, null) })),
    setComposerLinkPreviews: (key: string, previews: ComposerLinkPreview[]) =>
      change(key, (s) => ({ composerLinkPreviews: put(s.composerLinkPreviews, key, previews) })),
    // Lays the patch over each preview with this address and keeps the other objects as they are.
    // An address that isn't in the list adds nothing, so a late result can't bring back a removed
    // preview.
    updateComposerLinkPreview: (key: string, url: string, patch: Partial<ComposerLinkPreview>) =>
      change(key, (s) => ({
        composerLinkPreviews: put(
          s.composerLinkPreviews,
          key,
          (s.composerLinkPreviews[key] ?? []).map((preview) => (preview.url === url ? { ...preview, ...patch } : preview)),
        ),
      })),
    /** One change, so that nobody sees a half-cleared composer. */
    clearComposerState(key: string) {
      // Asked directly, since this doesn't go through change. The keys below are removed rather
      // than set to null, so the maps don't keep entries for composers that are done with.
      if (!accepts(key)) return;
      set((s) => ({
        composerMedia: drop(s.composerMedia, key),
        composerTexts: drop(s.composerTexts, key),
        composerDrafts: drop(s.composerDrafts, key),
        composerReplyContext: drop(s.composerReplyContext, key),
        composerForwardContext: drop(s.composerForwardContext, key),
        composerEditContext: drop(s.composerEditContext, key),
        composerLinkPreviews: drop(s.composerLinkPreviews, key),
      }));
    },
  };
}
