/*
 * Frames the comparison of safety numbers in a sheet and finds out whom it is about. The
 * comparison itself is loaded separately and gets the contact's id and name from here. A group
 * gets a sentence in its place.
 */
import { StyleSheet } from 'react-native';
import type { ChatConversation } from '@/chat/chat-message';
import { getParticipantDisplayName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { BottomSheetModal } from '@/ui/components/sheets/BottomSheetModal';
import { SheetScrollView } from '@/ui/components/sheets/SheetScrollView';
import { later } from '@/ui/components/waiting/later';
import { QueltText, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';

/**
 * The first import is awaited only to have the module loaded, and its result isn't used. As it
 * comes first, the comparison isn't handed over if that module can't be loaded.
 */
const SafetyNumberComparison = later(async () => {
  // What it calls is there without a line, too.
  await import('@/crypto/sessions/safety-number');
  return (await import('./SafetyNumberComparison')).SafetyNumberComparison;
});

type Props = { visible: boolean; onClose: () => void; conversation: ChatConversation };

/** Two people compare this number in person or by phone. Equal numbers mean that nobody reads along in the middle. */
export function SafetyNumberBottomSheet({ visible, onClose, conversation }: Props) {
  const { colors } = useTheme();
  const userId = useUser()?.id;
  const isDirect = conversation.type === 'direct';
  // Undefined in a group, without a signed-in user, or when nobody else is among the participants.
  // The comparison then gets no id, so its hook loads nothing, and the name falls back to
  // 'Contact'.
  const contact = isDirect && userId ? conversation.participants?.find((participant) => participant.userId !== userId) : undefined;
  // The height is fixed at 480 and doesn't follow the content, so whatever is longer scrolls.
  // Passing visible on as isShown keeps a mounted but closed sheet from loading the number.
  return (
    <BottomSheetModal
      visible={visible}
      onClose={onClose}
      headerTitle="Safety Number"
      isRenderBackdrop
      enableDynamicSizing={false}
      initialHeight={480}
      backgroundStyle={{ backgroundColor: colors.fill_primary }}
    >
      <SheetScrollView contentContainerStyle={styles.content}>
        {isDirect ? (
          <SafetyNumberComparison
            isShown={visible}
            contactId={contact?.userId}
            name={contact ? getParticipantDisplayName(contact) : 'Contact'}
          />
        ) : (
          <QueltText BodyRegular style={CENTRED}>
            Safety numbers are available for direct conversations only.
          </QueltText>
        )}
      </SheetScrollView>
    </BottomSheetModal>
  );
}

const styles = StyleSheet.create({ content: { paddingHorizontal: SPACING_24, paddingBottom: SPACING_16, gap: SPACING_12 } });
