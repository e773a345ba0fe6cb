/*
 * Keeps the link previews of one composer in step with its text. After a pause in the writing, the
 * links found are compared with the previews in the chat store: known ones stay, those whose link
 * is gone are dropped, and new ones are entered as loading and then fetched. Results go back to
 * the store by composer key and URL, and the hook returns what the store holds.
 */
import { useEffect } from 'react';
import { type ComposerLinkPreview, EMPTY_ARRAY } from '@/chat/store/chat-state';
import { useChatStore, useChatStoreApi } from '@/chat/store/chat-store';
import { pagesIn } from '@/messaging/links/find-links';
import { fetchOpenGraphData } from '@/messaging/links/open-graph';
import { log } from '@/platform/basics/log';

const PAUSE_MS = 200;

/** What the links in a text lead to, while it is being written. */
export function useLinkPreviews(composerKey: string, text: string): ComposerLinkPreview[] {
  const store = useChatStoreApi();
  const previews: ComposerLinkPreview[] = useChatStore((state) => state.composerLinkPreviews[composerKey] ?? EMPTY_ARRAY);

  useEffect(() => {
    const timer = setTimeout(() => {
      const { getComposerLinkPreviews, setComposerLinkPreviews, updateComposerLinkPreview } = store.getState();
      const known = getComposerLinkPreviews(composerKey);
      const urls = pagesIn(text);
      if (!known.length && !urls.size) return;
      // The delete does two things: it tells whether a known link is still in the text, and leaves
      // in the set only the new ones. With a and b known and b and c written, b is kept, a goes
      // and c is fetched.
      const kept = known.filter(({ url }) => urls.delete(url));
      if (kept.length === known.length && !urls.size) return;
      setComposerLinkPreviews(composerKey, [...kept, ...[...urls].map((url) => ({ url, status: 'loading' }))]);
      for (const url of urls)
        fetchOpenGraphData(url).then(
          (found) => {
            if (!found) return;
            const { title, description, image: imageUrl, siteName, favicon: faviconUrl } = found;
            updateComposerLinkPreview(composerKey, url, { title, description, imageUrl, siteName, faviconUrl, status: 'loaded' });
          },
          (failure) => {
            log.warn(`[MessageInput] Failed to fetch link preview for ${url}:`, failure);
            updateComposerLinkPreview(composerKey, url, { status: 'failed' });
          },
        );
    }, PAUSE_MS);
    // Stops only a pause that is still running. Fetches already begun go on and report to the
    // store.
    return () => clearTimeout(timer);
  }, [store, composerKey, text]);

  return previews;
}
