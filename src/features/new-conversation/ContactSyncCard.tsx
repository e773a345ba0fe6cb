/*
 * Shows one of three things: a progress line while contacts are being synced, a card that starts
 * the sync, or nothing. The sync manager supplies both the state and the action, while the caller
 * decides through `isWanted` whether the offer fits its screen.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { useContactSyncManager } from '@/features/contacts/contact-sync';
import { features } from '@/platform/basics/features';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';

/** Offers to look for the people of the address book, and shows that it is being done. */
export function ContactSyncCard({ isWanted }: { isWanted: boolean }) {
  const { colors } = useTheme();
  const { syncContacts, isSyncing } = useContactSyncManager();
  // Progress is looked at first, so a running sync stays visible even if the first contacts arrive
  // meanwhile and `isWanted` turns false.
  if (isSyncing)
    return (
      <View role="status" style={styles.syncing}>
        <ActivityIndicator aria-label="Loading" size="small" color={colors.figure_secondary} />
        <QueltText SubheadRegular color={colors.figure_secondary}>
          Syncing contacts...
        </QueltText>
      </View>
    );
  // Both conditions must hold for the offer. `ContactsList`, for example, wants it only for a
  // direct chat and only without contacts, so a user who is picking group members doesn't see the
  // card.
  if (!features.contactDiscovery || !isWanted) return null;
  return (
    <ConversationBaseButton
      onPress={syncContacts}
      rightContent={
        <QueltText BodyEmphasized color={colors.primary_accent_blue}>
          Sync
        </QueltText>
      }
      style={[styles.card, { backgroundColor: colors.background_grouped_secondary }]}
    >
      <QueltText BodyEmphasized>Sync Your Contacts</QueltText>
      <QueltText SubheadRegular color={colors.figure_secondary}>
        Find friends and family on Mivra
      </QueltText>
    </ConversationBaseButton>
  );
}

const styles = StyleSheet.create({
  syncing: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: SPACING_8 },
  card: { paddingHorizontal: SPACING_16, paddingVertical: SPACING_16 },
});
