import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import type { MessageLink } from '@/data/schema/messages';
import { LinkPreview, mapPointOf } from '@/ui/components/texts/LinkPreview';
import { SPACING_4, SPACING_8 } from '@/ui/design';
import { useMessageBoxContext } from './message-box-context';

/** A page without a title gets no card: its address can be pressed in the text already. */
const isShown = ({ status, title, metadata }: MessageLink) =>
  status === 'pending' || (status === 'extracted' && Boolean(title || mapPointOf(metadata)));

/** A card for each link of the message. */
export function MessageBoxLinkPreviews({ children }: { children?: ReactNode }) {
  const { message, hasLinks } = useMessageBoxContext();
  const shown = hasLinks ? (message.links ?? []).filter(isShown) : [];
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
