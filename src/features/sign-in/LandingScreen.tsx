/*
 * Shows the first screen of the signed-out app, with a way into the demo and a way to the login
 * form. The demo is started through `useDemo`, and while that runs neither button can be pressed.
 * A failure is logged and shown in an alert, after which both buttons work again. A guest whose
 * session has ended gets an extra line that explains why there is no way back into that account.
 */
import { useNavigation } from '@react-navigation/native';
import { useState } from 'react';
import { StatusBar, StyleSheet, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { ROUTES } from '@/navigation/routes';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { ScreenTitle } from '@/ui/components/frames/ScreenTitle';
import { Logo } from '@/ui/components/headers/Logo';
import { QueltText, SPACING_8, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { FormColumn } from './FormColumn';
import { useDemo } from './use-complete-sign-in';

/** `hasEnded` is for a guest whose session did: the account has no password to sign in with. */
export function LandingScreen({ hasEnded = false }) {
  const { colors, colorScheme } = useTheme();
  const insets = useSafeAreaInsets();
  // Both sides of the logo are limited to 180. A window of 400 by 800 gives 128 by 180; one of
  // 1000 by 900 would give 320 by 202.5 and gets 180 by 180.
  const { width, height } = useWindowDimensions();
  const navigation = useNavigation();
  const enterDemo = useDemo();
  // Shared by both buttons, so nobody can move on to the form while the demo is starting. Only the
  // demo button shows the spinner.
  const [isRunning, setRunning] = useState(false);

  const tryDemo = async () => {
    // Set before the first await, so the buttons are disabled while the request is under way.
    setRunning(true);
    try {
      await enterDemo();
    } catch (failure) {
      log.error('The demo could not start:', failure);
      // The message of an `Error` is shown as it stands; anything else that was thrown gets the
      // general sentence.
      alerts.show("Couldn't start the demo", failure instanceof Error ? failure.message : 'Please try again.');
    } finally {
      // Runs after success too, so the buttons don't depend on this screen being left.
      setRunning(false);
    }
  };

  return (
    <View style={[styles.screen, { paddingTop: insets.top, paddingBottom: insets.bottom, backgroundColor: colors.surface_elevated }]}>
      <StatusBar translucent backgroundColor="transparent" barStyle={colorScheme === 'light' ? 'dark-content' : 'light-content'} />
      <FormColumn>
        <View style={styles.product}>
          {/* In a wide window the drawing would outgrow the column. */}
          <Logo width={Math.min(width * 0.32, 180)} height={Math.min(height * 0.225, 180)} />
          <ScreenTitle title="Mivra" Title1_Emphasized />
        </View>
        <View style={styles.words}>
          {hasEnded && (
            <QueltText SubheadEmphasized role="status" style={styles.centred}>
              Your session has ended, and a guest account has no password to sign in with again.
            </QueltText>
          )}
          <QueltText Title3_Emphasized style={styles.centred}>
            Private messaging, end to end.
          </QueltText>
          <QueltText SubheadRegular color={colors.text_secondary} style={styles.centred}>
            End-to-end encrypted chat with offline sync, typing indicators, read receipts and voice and video calls. Try it with a guest
            account; no sign-up needed.
          </QueltText>
        </View>
        <View style={styles.buttons}>
          <ActionButton
            look="ink"
            title="Try the demo"
            testID="try-demo-button"
            onPress={tryDemo}
            disabled={isRunning}
            busy={isRunning}
            style={styles.half}
          />
          <ActionButton
            title="Sign in"
            look="outlined"
            onPress={() => navigation.navigate(ROUTES.LOGIN)}
            disabled={isRunning}
            style={styles.half}
          />
        </View>
      </FormColumn>
    </View>
  );
}

/**
 * `product` grows into the spare height and so pushes the words and buttons to the foot of the
 * column. The two halves share their row equally, whatever the length of their titles.
 */
const styles = StyleSheet.create({
  screen: { flex: 1 },
  product: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', gap: SPACING_12, paddingVertical: SPACING_16 },
  words: { gap: SPACING_8, marginBottom: SPACING_24 },
  centred: CENTRED,
  buttons: { flexDirection: 'row', gap: SPACING_12, marginBottom: SPACING_16 },
  half: { flex: 1 },
});
