/*
 * Shows the signed-in person's add link as a QR code with their name and alias, and offers the
 * same link for sharing as text. Everything hangs on the alias in the chat store: the link is
 * built from it, and the code and the button appear only when there is one.
 */
import { ScrollView, StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useUser } from '@/chat/store/chat-store';
import { fullName } from '@/data/people/full-name';
import { buildAddLink } from '@/navigation/add-link';
import { log } from '@/platform/basics/log';
import { shareText } from '@/platform/system/share-text';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { useOverlay } from '@/ui/components/overlay/overlay';
import { QueltText, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { QrCard } from './QrCard';

/** The person's own code: whoever scans it starts a conversation with them. */
export function MyQrCodeScreen() {
  const { colors } = useTheme();
  // Added to the bottom padding, so that the button can be scrolled clear of the system's bar at
  // the lower edge.
  const { bottom } = useSafeAreaInsets();
  const { showOverlay } = useOverlay();
  const user = useUser();
  const alias = user?.alias ?? '';
  // An empty alias makes this an empty string too. The screen then shows just the hint that the
  // code isn't available.
  const link = alias && buildAddLink(alias);

  async function share() {
    try {
      // The toast is for the case where the link was copied; after any other outcome nothing is
      // shown.
      const isCopied = (await shareText(`Chat with me on Mivra: ${link}`)) === 'copied';
      if (isCopied)
        showOverlay({ type: 'toast', variant: 'success', position: 'bottom', message: 'The link is copied. Paste it anywhere.' });
    } catch (failure) {
      // Ends in the log, without a message on the screen.
      log.error('[MyQrCodeScreen] Share failed:', failure);
    }
  }

  return (
    <ScreenFrame title="My QR code">
      <ScrollView contentContainerStyle={[styles.body, { paddingBottom: bottom + SPACING_24 }]}>
        {link && (
          <QrCard>
            <QrCard.Code value={link} />
            <QrCard.Name>{fullName(user ?? {}) || alias}</QrCard.Name>
            <QrCard.Alias>{alias}</QrCard.Alias>
          </QrCard>
        )}
        <QueltText FootnoteRegular color={colors.labels_secondary} style={styles.hint}>
          {link
            ? "Scan this with another phone's camera to start chatting right away. On a computer, share the link and open it in a browser."
            : "Your QR code isn't available right now."}
        </QueltText>
        {link && <ActionButton title="Share link" onPress={share} />}
      </ScrollView>
    </ScreenFrame>
  );
}

/**
 * The column stops widening at 420 and stays centred on a wide screen.
 */
const styles = StyleSheet.create({
  body: { width: '100%', maxWidth: 420, alignSelf: 'center', padding: SPACING_24, gap: SPACING_24 },
  hint: { ...CENTRED, paddingHorizontal: SPACING_16 },
});
