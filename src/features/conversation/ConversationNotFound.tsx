/*
 * Fills the screen with a header, an explanation and buttons when a conversation can't be shown.
 * The message of the error decides between two versions, one for trouble with the connection,
 * which has a button more, and one for a conversation that is gone. Both offer the way home.
 */
import { useNavigation } from '@react-navigation/native';
import { StyleSheet, View } from 'react-native';
import { ROUTES } from '@/navigation/routes';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { QueltText, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { ChatHeader } from './header/ChatHeader';

/**
 * The id may be empty, and its line is then left out.
 */
type Props = { conversationId: string; error?: Error | null };

/** Stands in for a conversation that can't be shown, and leads away from it. */
export function ConversationNotFound({ conversationId, error }: Props) {
  const { colors } = useTheme();
  // With `pop: true` the button leads back to a home screen that is already in the stack, where
  // there is one, and doesn't put another on top.
  const { navigate } = useNavigation();
  const goBack = useGoBack();
  // Without an error the text is empty and matches neither word, so the version for a missing
  // conversation is shown.
  const isConnection = /network|fetch/.test(error?.message ?? '');
  return (
    <View style={{ flex: 1, backgroundColor: colors.fill_primary }}>
      <ChatHeader title="Conversation" />
      <View style={styles.place}>
        <View style={styles.note}>
          <View aria-hidden style={[styles.picture, { backgroundColor: colors.fill_tertiary }]}>
            <QueltText style={{ fontSize: 32 }}>💬</QueltText>
          </View>
          <QueltText Title3_Emphasized role="heading" style={styles.text}>
            {isConnection ? 'Connection Error' : 'Conversation Not Found'}
          </QueltText>
          <QueltText BodyRegular color={colors.labels_secondary} style={styles.text}>
            {isConnection
              ? 'Unable to load conversation. Please check your connection and try again.'
              : 'This conversation could not be found or may have been deleted.'}
          </QueltText>
          {Boolean(conversationId) && (
            <QueltText color={colors.labels_secondary} style={[styles.text, styles.id]}>
              ID: {conversationId}
            </QueltText>
          )}
          <View style={styles.buttons}>
            {isConnection && <ActionButton title="Try Again" onPress={goBack} />}
            <ActionButton look="second" title="Back to Conversations" onPress={() => navigate(ROUTES.HOME, undefined, { pop: true })} />
          </View>
        </View>
      </View>
    </View>
  );
}

/**
 * The note grows with the screen up to 320 points and stays in the middle. Its children are
 * centred at their own width, so the buttons need `alignSelf` to fill the row. The picture's
 * radius is half of its 80 points, which makes a circle.
 */
const styles = StyleSheet.create({
  place: { flex: 1, alignItems: 'center', justifyContent: 'center', padding: 24 },
  note: { width: '100%', maxWidth: 320, alignItems: 'center', gap: 12 },
  picture: { width: 80, height: 80, borderRadius: 40, alignItems: 'center', justifyContent: 'center' },
  text: CENTRED,
  id: { fontFamily: 'monospace', fontSize: 12 },
  buttons: { alignSelf: 'stretch', gap: 12, marginTop: 12 },
});
