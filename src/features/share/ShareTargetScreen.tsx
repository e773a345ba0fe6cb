/*
 * Takes the items waiting in the share service and follows new ones through a listener while the
 * screen is there. Each new share replaces the one before and starts with a fresh composer and an
 * empty selection. An empty list shows a blank page instead.
 */
import { useEffect, useState } from 'react';
import type { ChatConversation } from '@/chat/chat-message';
import { useMessageComposer } from '@/features/composer/use-message-composer';
import type { ShareItem } from '@/navigation/share-items';
import { ShareTargetService } from '@/navigation/share-target-service';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { Blank } from '@/ui/components/waiting/Blank';
import { SendToMany } from './SendToMany';

/** Sends on what another app has shared. */
export function ShareTargetScreen() {
  const [service] = useState(ShareTargetService.getInstance);
  // Reads the waiting items on the first render, before the listener is added.
  const [{ count, items }, setShare] = useState(() => ({ count: 0, items: service.getPendingShareData() }));
  useEffect(() => {
    // The count becomes the key of `Shared`. Going from 0 to 1 mounts it anew, so picks and words
    // meant for the earlier share aren't kept.
    const take = (next: ShareItem[]) => setShare((last) => ({ count: last.count + 1, items: next }));
    service.addListener(take);
    return () => {
      service.removeListener(take);
      // What wasn't sent is gone with the screen.
      service.clearPendingShareData();
    };
  }, [service]);
  if (items.length) return <Shared key={count} items={items} />;
  return (
    <ScreenFrame title="Share">
      <Blank glyph="unarchive-fill" title="Nothing to share" text="Share a text, a link or a file from another app, and it shows here." />
    </ScreenFrame>
  );
}

function Shared({ items }: { items: ShareItem[] }) {
  const [selected, setSelected] = useState<ChatConversation[]>([]);
  // The composer gets its items when `Shared` mounts, which is why new ones need a new key.
  const composer = useMessageComposer({ conversations: selected, mode: 'multi', initialSharedData: items, autoSaveDrafts: false });
  return (
    <SendToMany
      title="Share"
      subtitle="Select Conversations"
      composer={composer}
      selected={selected}
      onSelect={setSelected}
      isPreparing={composer.isPreparing}
    />
  );
}
