/*
 * Signs a person in with email and password, or into the demo, with both ways going through
 * `attempt` for the busy state and the alert. A person whose session has ended finds the email
 * filled in and the focus on the password; others begin at the email. Errors beside the fields are
 * held back until the first try to log in. From then on they follow the typing, since both values
 * are checked on every render.
 */
import { useRef, useState } from 'react';
import { ActivityIndicator, KeyboardAvoidingView, Platform, Pressable, StatusBar, StyleSheet, type TextInput, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { signInWithPassword } from '@/api/session/auth-requests';
import type { LastPerson } from '@/api/session/last-person';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { useEntry } from '@/platform/focus/focus-scope';
import { alerts } from '@/platform/system/alerts';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { useKeyboardHeight } from '@/ui/components/fields/keyboard-height';
import { MivraTextInput } from '@/ui/components/fields/MivraTextInput';
import { ScreenHeader } from '@/ui/components/frames/ScreenFrame';
import { ScreenTitle } from '@/ui/components/frames/ScreenTitle';
import { QueltText, SPACING_4, SPACING_8, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { FormColumn } from './FormColumn';
import { useCompleteSignIn, useDemo } from './use-complete-sign-in';
import { validateEmail, validatePassword } from './validation';

/** `ended` is whose session did, without a sign-out. */
export function LoginScreen({ ended }: { ended: LastPerson | null }) {
  const { colors, colorScheme } = useTheme();
  const insets = useSafeAreaInsets();
  const completeSignIn = useCompleteSignIn();
  const enterDemo = useDemo();
  // Later screens then know the keyboard's height from the start.
  useKeyboardHeight();
  // Reached from two sides: the email field's "next" key moves here, and so does the entry focus
  // after an ended session.
  const passwordField = useRef<TextInput>(null);
  // Also when a dialog has the keyboard until it has gone.
  useEntry(passwordField, Boolean(ended));
  // `ended` counts on the first render only. `LoginRouter` mounts this screen after it has
  // settled, so the email is there in time.
  const [email, setEmail] = useState(ended?.email ?? '');
  const [password, setPassword] = useState('');
  // Isn't taken back, so after the first try the fields keep showing what is wrong until it is
  // corrected.
  const [isSubmitted, setSubmitted] = useState(false);
  // Disables both ways in, fades them and lays the spinner over the form.
  const [isRunning, setRunning] = useState(false);
  const emailCheck = validateEmail(email);
  const passwordCheck = validatePassword(password);

  // Takes a function rather than a promise, so that the busy state is set before any request
  // starts. It catches what the sign-in throws, so callers can go on after it without a catch of
  // their own.
  const attempt = async (signIn: () => Promise<void>) => {
    setRunning(true);
    try {
      await signIn();
    } catch (failure) {
      log.error('Sign-in failed:', failure);
      // The text of an `Error` reaches the person as it is; other thrown values get the general
      // sentence.
      alerts.show('Login Error', failure instanceof Error ? failure.message : 'Login failed. Please try again.');
    } finally {
      // Needed after a failure above all: without it the form would stay disabled and couldn't be
      // tried again.
      setRunning(false);
    }
  };

  // Called by the button and by the password field's "go" key. It sends nothing unless both checks
  // pass.
  const logIn = async () => {
    // The keyboard's own key is there while the button isn't.
    if (isRunning) return;
    // Comes before the checks are looked at, so that the fields show their errors even when no
    // request is made.
    setSubmitted(true);
    if (emailCheck.isValid && passwordCheck.isValid) {
      // Both steps run inside `attempt`: a refused password throws before `completeSignIn` is
      // called, and a failure in either ends in the same alert.
      await attempt(async () => completeSignIn(await signInWithPassword(email, password)));
      // Reached after success and failure alike, because `attempt` doesn't pass failures on.
      events.emit('loader', false);
      return;
    }
    // The two checks are independent. With both values wrong, both alerts are asked for, the
    // email's first.
    if (!emailCheck.isValid) alerts.show('Invalid Email', 'Please enter a valid email address');
    if (!passwordCheck.isValid) alerts.show('Invalid Password', 'Password must be more than 5 characters');
  };

  return (
    <KeyboardAvoidingView
      behavior={Platform.OS === 'ios' ? 'padding' : 'height'}
      style={[styles.screen, { backgroundColor: colors.surface_elevated, paddingBottom: insets.bottom }]}
    >
      <StatusBar translucent backgroundColor="transparent" barStyle={colorScheme === 'light' ? 'dark-content' : 'light-content'} />
      <ScreenHeader backgroundColor="transparent" />
      <FormColumn>
        <View style={styles.fields}>
          <ScreenTitle title="Login" Title3_Emphasized style={styles.title} />
          {ended && (
            <QueltText SubheadRegular color={colors.text_secondary}>
              Your session has ended. Log in again to get back to your chats.
            </QueltText>
          )}
          <MivraTextInput
            label="Email"
            placeholder="Email"
            value={email}
            onChange={setEmail}
            keyboardType="email-address"
            autoCapitalize="none"
            autoCorrect={false}
            autoComplete="username"
            textContentType="username"
            maxLength={80}
            autoFocus={!ended}
            enterKeyHint="next"
            submitBehavior="submit"
            onSubmitEditing={() => passwordField.current?.focus()}
            Body_1_sm
            containerStyle={styles.flush}
            errorStyle={styles.error}
            placeholderColor={colors.figure_secondary}
            isValid={!isSubmitted || emailCheck.isValid}
            errorMessage={isSubmitted ? emailCheck.error : ''}
            isSubmitCalled={isSubmitted}
          />
          <MivraTextInput
            label="Password"
            placeholder="Password"
            value={password}
            onChange={setPassword}
            password
            autoFocus={Boolean(ended)}
            inputRef={passwordField}
            autoComplete="current-password"
            textContentType="password"
            enterKeyHint="go"
            // The field keeps the focus, so that a wrong password can be corrected at once.
            submitBehavior="submit"
            blurOnSubmit={false}
            onSubmitEditing={logIn}
            Body_1_sm
            containerStyle={styles.flush}
            errorStyle={styles.error}
            placeholderColor={colors.figure_secondary}
            isValid={!isSubmitted || passwordCheck.isValid}
            errorMessage={isSubmitted ? passwordCheck.error : ''}
            isSubmitCalled={isSubmitted}
          />
        </View>
        <View style={[styles.actions, isRunning && styles.faded]}>
          <ActionButton look="ink" title="Log in" onPress={logIn} disabled={isRunning} />
          <Pressable accessibilityRole="button" disabled={isRunning} onPress={() => attempt(enterDemo)} style={styles.link}>
            <QueltText SubheadRegular color={colors.text_secondary}>
              No account? Try the demo
            </QueltText>
          </Pressable>
        </View>
      </FormColumn>
      {isRunning && (
        <View style={styles.busy} accessibilityLabel="Signing in">
          <ActivityIndicator aria-label="Loading" size="large" color={colors.figure_gray} />
        </View>
      )}
    </KeyboardAvoidingView>
  );
}

/**
 * `busy` is taken out of the layout and spans the whole screen, so the spinner appears without
 * moving the form. `link` keeps a height of at least 44, so its single line of small text is easy
 * to hit.
 */
const styles = StyleSheet.create({
  screen: { flex: 1, alignItems: 'center' },
  fields: { gap: SPACING_16, paddingTop: SPACING_16, paddingBottom: SPACING_24 },
  title: { marginBottom: SPACING_16 },
  // in line with the title
  flush: { paddingHorizontal: 0 },
  error: { marginLeft: -SPACING_4 },
  actions: { gap: SPACING_8, marginBottom: SPACING_16 },
  faded: { opacity: 0.6 },
  link: { minHeight: 44, alignItems: 'center', justifyContent: 'center' },
  busy: { position: 'absolute', inset: 0, alignItems: 'center', justifyContent: 'center' },
});
