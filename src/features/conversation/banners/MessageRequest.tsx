/*
 * Shows either its children or a question with two buttons, never both. The hook owns the state
 * and does the work, and this component only turns it into words. After a successful accept the
 * hook stops reporting an open request and the children appear in the same place, while a
 * successful reject goes back from the screen. If the change of status fails, the hook shows an
 * alert and the question stays for another try.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import type { ChatConversation } from '@/chat/chat-message';
import { getConversationName } from '@/chat/people-names';
import { useUser } from '@/chat/store/chat-store';
import { COLUMN } from '@/platform/screen/screen-size';
import { Touchable } from '@/platform/screen/touchable';
import { QueltText, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { useMessageRequest } from './use-message-request';

/** While a request is open, asks in place of its children whether a stranger may write, or whether the person comes back to a group. */
export function MessageRequest({ conversation, children }: { conversation: ChatConversation; children: ReactNode }) {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  // Falls back to an empty string, so that a missing name doesn't put the word undefined into the
  // sentences below.
  const name = getConversationName(conversation, useUser()?.id) ?? '';
  const { isUserRequestPending, asksBack, handleAcceptConversation, handleRejectConversation } = useMessageRequest(conversation);
  if (!isUserRequestPending) return children;
  // A function that returns an element, called as button(...), and not a component. A component
  // defined in here would be a new type in every render, and React would mount both buttons afresh
  // each time.
  const button = (label: string, color: string, onPress: () => void) => (
    <Touchable activeOpacity={0.7} onPress={onPress} style={[styles.button, { backgroundColor: colors.fill_secondary }]}>
      <QueltText BodyEmphasized color={color}>
        {label}
      </QueltText>
    </Touchable>
  );
  // asksBack picks both texts together: joining a group again, or letting a person write. The same
  // two handlers serve both cases, since the hook tells them apart itself.
  return (
    <View
      role="region"
      aria-label="Message request"
      style={[styles.banner, { paddingBottom: bottom + SPACING_16, borderTopColor: colors.border_secondary }]}
    >
      <QueltText HeadlineRegular role="heading" numberOfLines={1} style={styles.text}>
        {asksBack ? `Join ${name} again?` : `Accept message request from ${name}?`}
      </QueltText>
      <QueltText FootnoteRegular color={colors.figure_secondary} style={styles.text}>
        {asksBack
          ? 'You left this group, and somebody has added you again. If you accept, you will be able to read and write here from now on.'
          : `If you accept, ${name} will be able to send you messages and also receive messages from you. They won't be able to see if you have seen the messages until you accept.`}
      </QueltText>
      <View style={styles.buttons}>
        {button('Reject', colors.button_destructive_bg_prominent, handleRejectConversation)}
        {button('Accept', colors.primary_accent_blue, handleAcceptConversation)}
      </View>
    </View>
  );
}

/**
 * The banner has no bottom padding of its own; it comes with the inset where the banner is drawn.
 * The buttons share the width equally, and a radius of 24 is half of the least height of 48, which
 * makes their ends round.
 */
const styles = StyleSheet.create({
  banner: {
    ...COLUMN,
    gap: SPACING_8,
    paddingTop: SPACING_16,
    paddingHorizontal: SPACING_16,
    borderTopWidth: 1,
  },
  text: CENTRED,
  buttons: { flexDirection: 'row', gap: SPACING_12, paddingTop: SPACING_8 },
  button: { flex: 1, minHeight: 48, borderRadius: 24, alignItems: 'center', justifyContent: 'center' },
});
