import { useEffect, useMemo, useState } from 'react';
import { View } from 'react-native';
import type { ChatConversation } from '@/chat/chat-message';
import { useMessageComposer } from '@/features/composer/use-message-composer';
import type { ShareItem } from '@/navigation/share-items';
import { useShareStore } from '@/navigation/share-store';
import { alerts } from '@/platform/system/alerts';
import { HeaderComponent as Header } from '@/ui/components/headers/HeaderComponent';
import { MivraTitleRow } from '@/ui/components/headers/MivraTitle';
import { Blank } from '@/ui/components/waiting/Blank';
import { useTheme } from '@/ui/design';
import { SendToMany } from './SendToMany';
import { attachmentsOf, joinTexts, shareSummary } from './shared-media';

/** Sends on what another app has shared. */
export function ShareTargetScreen() {
  const { colors } = useTheme();
  const share = useShareStore((state) => state.share);
  // What wasn't sent is gone with the screen.
  useEffect(() => () => useShareStore.setState({ share: null }), []);
  if (share) return <Shared key={share.id} items={share.items} />;
  return (
    <View style={{ flex: 1, backgroundColor: colors.fill_primary }}>
      <Title />
      <Blank glyph="unarchive-fill" title="Nothing to share" text="Share a text, a link or a file from another app, and it shows here." />
    </View>
  );
}

const Title = ({ info }: { info?: string }) => (
  <Header style={{ minHeight: 72 }}>
    <Header.Left>
      <Header.BackButton />
    </Header.Left>
    <Header.Center>
      <MivraTitleRow title="Share" info={info} />
    </Header.Center>
  </Header>
);

function Shared({ items }: { items: ShareItem[] }) {
  const [selected, setSelected] = useState<ChatConversation[]>([]);
  const [isPreparing, setPreparing] = useState(true);
  const messageMetadata = useMemo(() => shareSummary(items), [items]);
  const composer = useMessageComposer({ conversations: selected, mode: 'multi', messageMetadata, autoSaveDrafts: false });
  const { setText, addMedia } = composer;

  // The composer is the screen's own, whoever is picked while files are being taken over.
  useEffect(() => {
    setText(joinTexts(items));
    void attachmentsOf(items).then(({ media, refused }) => {
      addMedia(media);
      setPreparing(false);
      if (refused.length) alerts.show("Couldn't take everything", `These files can't be read: ${refused.join(', ')}`);
    });
  }, [items]);

  return (
    <SendToMany
      header={<Title info="Select Conversations" />}
      composer={composer}
      selected={selected}
      onSelect={setSelected}
      isPreparing={isPreparing}
    />
  );
}
