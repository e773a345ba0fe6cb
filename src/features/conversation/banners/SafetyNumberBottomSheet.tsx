import { StyleSheet, View } from 'react-native';
import type { ChatConversation } from '@/chat/chat-message';
import { getParticipantDisplayName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { BottomSheetModal } from '@/ui/components/sheets/BottomSheetModal';
import { SheetScrollView } from '@/ui/components/sheets/SheetScrollView';
import { Waiting } from '@/ui/components/waiting/Waiting';
import { CENTRED, QueltText, SPACING_4, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { useSafetyNumber } from './use-safety-number';

type Props = { visible: boolean; onClose: () => void; conversation: ChatConversation };

/** Two people compare this number in person or by phone. Equal numbers mean that nobody reads along in the middle. */
export function SafetyNumberBottomSheet({ visible, onClose, conversation }: Props) {
  const { colors } = useTheme();
  const userId = useUser()?.id;
  const isDirect = conversation.type === 'direct';
  const contact = isDirect && userId ? conversation.participants?.find((participant) => participant.userId !== userId) : undefined;
  const safety = useSafetyNumber(visible, contact?.userId);
  return (
    <BottomSheetModal
      visible={visible}
      onClose={onClose}
      headerTitle="Safety Number"
      isRenderBackdrop
      enableDynamicSizing={false}
      initialHeight={420}
      backgroundStyle={{ backgroundColor: colors.fill_primary }}
    >
      <SheetScrollView contentContainerStyle={styles.content}>
        {isDirect ? (
          <Comparison name={contact ? getParticipantDisplayName(contact) : 'Contact'} {...safety} />
        ) : (
          <QueltText BodyRegular style={styles.centred}>
            Safety numbers are available for direct conversations only.
          </QueltText>
        )}
      </SheetScrollView>
    </BottomSheetModal>
  );
}

type ComparisonProps = { name: string } & ReturnType<typeof useSafetyNumber>;

function Comparison({ name, number, isFound, busy, error, load, mark }: ComparisonProps) {
  const { colors } = useTheme();
  if (busy === 'loading') return <Waiting text="Loading safety number..." />;
  const isVerified = number?.isVerified ?? false;
  const action = isVerified ? 'Mark Unverified' : 'Mark Verified';
  return (
    <>
      <QueltText Title3_Emphasized style={styles.centred}>
        {name}
      </QueltText>
      <QueltText SubheadRegular color={colors.text_secondary} style={styles.centred}>
        Compare this safety number with your contact to verify end-to-end encryption.
      </QueltText>
      <View style={[styles.card, { backgroundColor: colors.fill_tertiary }]}>
        <QueltText FootnoteRegular color={colors.text_secondary}>
          Safety Number
        </QueltText>
        <QueltText BodyRegular selectable style={styles.number}>
          {number?.digits.match(/.{1,5}/g)?.join(' ') ?? 'Not available yet'}
        </QueltText>
      </View>
      <View style={styles.status}>
        <QueltText BodyRegular color={colors.text_secondary}>
          Status
        </QueltText>
        <QueltText BodyEmphasized>{isVerified ? 'verified' : 'unverified'}</QueltText>
      </View>
      {error && (
        <QueltText role="alert" SubheadRegular color={colors.soft_red} style={styles.centred}>
          {error}
        </QueltText>
      )}
      <ActionButton style={styles.button} title={busy ? 'Updating...' : action} onPress={mark} disabled={Boolean(busy) || !number} />
      <ActionButton style={styles.button} look="second" title="Refresh" onPress={load} disabled={Boolean(busy) || !isFound} />
    </>
  );
}

const styles = StyleSheet.create({
  // Lower than other buttons, so that both fit into the sheet.
  button: { minHeight: 44 },
  content: { paddingHorizontal: SPACING_24, paddingBottom: SPACING_16, gap: SPACING_12 },
  centred: CENTRED,
  card: { alignItems: 'center', gap: SPACING_4, padding: SPACING_12, borderRadius: 12 },
  // Four groups of digits in a line.
  number: { maxWidth: 240, textAlign: 'center', fontVariant: ['tabular-nums'] },
  status: { flexDirection: 'row', justifyContent: 'space-between', paddingHorizontal: SPACING_4 },
});
