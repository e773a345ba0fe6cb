/*
 * Shows the composer's loaded link previews as a strip that scrolls sideways, in the order the
 * composer holds them, and draws nothing while none is loaded. The cards are keyed by url, so a
 * url may stand in the list only once.
 */
import { ScrollView, StyleSheet, View } from 'react-native';
import { LinkPreview } from '@/ui/components/texts/LinkPreview';
import { SPACING_8, SPACING_12, SPACING_16 } from '@/ui/design';
import { useMessageComposerContext } from '../message-composer-context';

/** A card for each link of the text that is being written, once its page has told what it is. */
export function MessageComposerLinkPreviews() {
  const { composer } = useMessageComposerContext();
  const loaded = composer.linkPreviews.filter(({ status }) => status === 'loaded');
  if (!loaded.length) return null;
  return (
    <ScrollView
      horizontal
      showsHorizontalScrollIndicator={false}
      keyboardShouldPersistTaps="handled"
      style={styles.strip}
      contentContainerStyle={styles.row}
    >
      {loaded.map((link) => (
        <View key={link.url} style={styles.card}>
          <LinkPreview link={link} />
        </View>
      ))}
    </ScrollView>
  );
}

/**
 * A ScrollView grows to fill its parent by default. Without the zero the strip would take height
 * away from its neighbours.
 */
const styles = StyleSheet.create({
  strip: { flexGrow: 0 },
  card: { width: 260 },
  row: { gap: SPACING_8, paddingTop: SPACING_12, paddingHorizontal: SPACING_16 },
});
