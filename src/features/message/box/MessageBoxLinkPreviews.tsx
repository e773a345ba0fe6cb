import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import type { MessageLink } from '@/data/schema/messages';
import { LinkPreview, placeOf } from '@/ui/components/texts/LinkPreview';
import { SPACING_4, SPACING_8 } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';

/**
 * A page that says nothing is shown by its address, so that it can be opened; but not where somebody only forgot the blank after a full
 * stop.
 */
function isShown({ url, status, title, metadata }: MessageLink, text: string) {
  if (status === 'pending') return true;
  return status === 'extracted' && (Boolean(title || placeOf(metadata)) || text.includes(url) || url.startsWith('https://www.'));
}

/** A card for each link of the message. */
export function MessageBoxLinkPreviews({ children }: { children?: ReactNode }) {
  const { message, hasLinks } = useMessageBoxContext();
  const shown = hasLinks ? (message.links ?? []).filter((link) => isShown(link, message.content ?? '')) : [];
  if (!shown.length) return null;
  return (
    <View style={styles.column}>
      {children}
      {shown.map((link) => (
        <LinkPreview key={link.id} link={link} />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({ column: { gap: SPACING_8, padding: SPACING_4 } });
