/*
 * Supplies the shared parts from which the forms about encryption keys are built: the sheet
 * itself, its head, warning, error line, passphrase field and pair of buttons. KeySheet wraps
 * whatever children it gets in a scrolling bottom sheet and measures them to settle its height in
 * a centred window. NewPassphrase puts the smaller parts together into a form with two fields, but
 * holds no text of its own: what is typed goes out through callbacks and comes back as props.
 * Errors travel as plain strings, where the empty string means that nothing is wrong, and
 * passphraseError follows the same rule.
 */
import { type ComponentProps, type ReactNode, type RefObject, useRef, useState } from 'react';
import { type ColorValue, ScrollView, StyleSheet, TextInput, View } from 'react-native';
import { useEntry } from '@/platform/focus/focus-scope';
import { useScreenSize } from '@/platform/screen/screen-size';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { ButtonPair, half } from '@/ui/components/buttons/ButtonPair';
import { useIsCentred } from '@/ui/components/overlay/sheet-place';
import { BottomSheetModal } from '@/ui/components/sheets/BottomSheetModal';
import { QueltResponsiveText } from '@/ui/components/texts/QueltResponsiveText';
import { SPACING_4, SPACING_8, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { CENTRED, EVEN } from '@/ui/design/typography/line-ends';

/** Counted as the text field counts: no other rule, nothing trimmed. */
const SHORTEST_PASSPHRASE = 8;
/**
 * Gives back the complaint, or the empty string when the length will do, so callers can test the
 * result directly or chain it with ||. Seven letters give the message, eight give ''. The message
 * has the number written out, so it must change together with the constant.
 */
export const passphraseError = (passphrase: string) =>
  passphrase.length < SHORTEST_PASSPHRASE ? 'Passphrase must be at least 8 characters' : '';

export const WARNING_SIGN =
  'M236.8,188.09,149.35,36.22h0a24.76,24.76,0,0,0-42.7,0L19.2,188.09a23.51,23.51,0,0,0,0,23.72A24.35,24.35,0,0,0,40.55,224h174.9a24.35,24.35,0,0,0,21.33-12.19A23.51,23.51,0,0,0,236.8,188.09ZM120,104a8,8,0,0,1,16,0v40a8,8,0,0,1-16,0Zm8,88a12,12,0,1,1,12-12A12,12,0,0,1,128,192Z';

export const SHIELD =
  'M208,40H48A16,16,0,0,0,32,56v56c0,52.72,25.52,84.67,46.93,102.19,23.06,18.86,46,25.26,47,25.53a8,8,0,0,0,4.2,0c1-.27,23.91-6.67,47-25.53C198.48,196.67,224,164.72,224,112V56A16,16,0,0,0,208,40Zm-34.32,69.66-56,56a8,8,0,0,1-11.32,0l-24-24a8,8,0,0,1,11.32-11.32L112,148.69l50.34-50.35a8,8,0,0,1,11.32,11.32Z';

/** What the sheet has above its content, and its edges. */
const HANDLE = 28;

/**
 * The first three types are taken from BottomSheetModal, so they follow it when it changes.
 * `height` is the height before scaling, used as long as the measured content doesn't decide.
 */
type SheetProps = Pick<ComponentProps<typeof BottomSheetModal>, 'ref' | 'visible' | 'onClose'> & { height: number; children: ReactNode };

/** The sheets in which the app talks about a person's encryption keys. What they hold is there only while they are up. */
export function KeySheet({ ref, visible, height, onClose, children }: SheetProps) {
  const { colors } = useTheme();
  // Called here unconditionally, as a hook must be, though a centred sheet stops using the scaled
  // height once its content is measured.
  const { scaled } = useScreenSize();
  // In the middle of a window it is no higher than what it holds.
  const isCentred = useIsCentred();
  // Height of the content as the ScrollView last reported it, padding included; 0 means not
  // measured yet. In a centred window a report of 300 makes the sheet 300 + 28 = 328 high, while 0
  // falls back to the scaled `height`. Elsewhere the measurement is kept but has no effect.
  const [content, setContent] = useState(0);
  return (
    <BottomSheetModal
      ref={ref}
      visible={visible}
      onClose={onClose}
      initialHeight={isCentred && content ? content + HANDLE : scaled(height)}
      enableDynamicSizing={false}
      enableContentPanningGesture={false}
      isRenderBackdrop
      backgroundStyle={{ backgroundColor: colors.fill_primary }}
    >
      <ScrollView
        keyboardShouldPersistTaps="handled"
        onContentSizeChange={(_, drawn) => setContent(drawn)}
        contentContainerStyle={styles.content}
      >
        {children}
      </ScrollView>
    </BottomSheetModal>
  );
}

type HeadProps = { icon: string; badge: ColorValue; title: string; description: string };

/**
 * The icon is drawn in white whatever the badge, so the badge colour has to be one on which white
 * can be seen.
 */
export function KeySheetHead({ icon, badge, title, description }: HeadProps) {
  const { colors } = useTheme();
  return (
    <View style={styles.head}>
      <View style={[styles.badge, { backgroundColor: badge }]}>
        <Drawing path={icon} width={48} height={48} color={colors.white} />
      </View>
      <QueltResponsiveText role="heading" Title2_strong color={colors.labels_primary} style={styles.centred}>
        {title}
      </QueltResponsiveText>
      <QueltResponsiveText Body color={colors.text_secondary} style={styles.centred}>
        {description}
      </QueltResponsiveText>
    </View>
  );
}

/**
 * Takes one plain string. `isError` changes only the role, so that a screen reader announces the
 * text as an alert; sign and colours are the same in both cases.
 */
export function KeySheetWarning({ isError = false, children }: { isError?: boolean; children: string }) {
  const { colors } = useTheme();
  return (
    <View role={isError ? 'alert' : undefined} style={styles.warning}>
      <Drawing path={WARNING_SIGN} width={20} height={20} color={colors.soft_red} />
      <QueltResponsiveText Subhead color={colors.labels_primary} style={styles.warningText}>
        {children}
      </QueltResponsiveText>
    </View>
  );
}

/**
 * Apart from `label`, `isWrong`, `isFirst` and `ref`, these go straight to the TextInput by
 * spreading, so their names have to be names that TextInput knows.
 */
type FieldProps = {
  label: string;
  placeholder: string;
  value: string;
  onChangeText(text: string): void;
  editable: boolean;
  isWrong: boolean;
  onSubmitEditing?(): void;
  returnKeyType?: 'next';
  /** Typing begins here. */
  isFirst?: boolean;
  /**
   * Needed only by a caller that wants to move the focus here itself, as NewPassphrase does with
   * its second field.
   */
  ref?: RefObject<TextInput | null>;
};

export function PassphraseField({ label, isWrong, isFirst = false, ref, ...field }: FieldProps) {
  const { colors } = useTheme();
  // Made even when a ref is passed in, because hooks can't be called conditionally. Whichever one
  // is chosen goes both to useEntry and to the TextInput, so the two speak of the same field.
  const own = useRef<TextInput>(null);
  const input = ref ?? own;
  useEntry(input, isFirst);
  return (
    <View style={styles.field}>
      <QueltResponsiveText Subhead color={colors.text_secondary}>
        {label}
      </QueltResponsiveText>
      <TextInput
        {...field}
        ref={input}
        aria-label={label}
        secureTextEntry
        // The keyboard stays: a wrong one is typed again.
        blurOnSubmit={false}
        autoCapitalize="none"
        autoCorrect={false}
        placeholderTextColor={colors.labels_tertiary}
        style={[styles.input, { color: colors.labels_primary, borderColor: isWrong ? colors.soft_red : colors.figure_tertiary }]}
      />
    </View>
  );
}

type NewPassphraseProps = {
  description: string;
  warning: string;
  /** what is wrong with what was typed; it stands in the warning's place */
  error: string;
  placeholder: string;
  passphrase: string;
  confirmation: string;
  onPassphrase(text: string): void;
  onConfirmation(text: string): void;
  /** what the button says that takes the passphrase */
  action: string;
  /**
   * Runs from Enter in the second field as well as from the action button, so the checks belong
   * inside it and not in the button.
   */
  onSubmit(): void;
  wayBack: string;
  onLeave(): void;
  /**
   * Locks both fields and both buttons, the way back included.
   */
  isBusy?: boolean;
};

/** A new passphrase, typed twice: Enter leads on to the second field. */
export function NewPassphrase({ description, warning, error, placeholder, isBusy = false, ...form }: NewPassphraseProps) {
  const { colors } = useTheme();
  // Lets Enter in the first field hand the focus to the second.
  const second = useRef<TextInput>(null);
  // Shared by both fields: one error marks the two of them, since a mismatch can't be pinned on
  // either. The same error is the key of the warning, so a different text mounts it anew instead
  // of changing it in place.
  const field = { editable: !isBusy, isWrong: error !== '' };
  return (
    <>
      <KeySheetHead icon={SHIELD} badge={colors.primary_blue} title="Create Backup Passphrase" description={description} />
      {/* In one place, or the buttons below would leave a phone's screen. */}
      <KeySheetWarning key={error} isError={error !== ''}>
        {error || warning}
      </KeySheetWarning>
      <PassphraseField
        {...field}
        isFirst
        label="Passphrase"
        placeholder={placeholder}
        value={form.passphrase}
        onChangeText={form.onPassphrase}
        returnKeyType="next"
        onSubmitEditing={() => second.current?.focus()}
      />
      <PassphraseField
        {...field}
        ref={second}
        label="Confirm Passphrase"
        placeholder="Re-enter passphrase"
        value={form.confirmation}
        onChangeText={form.onConfirmation}
        onSubmitEditing={form.onSubmit}
      />
      <KeySheetButtons {...form} isBusy={isBusy} />
    </>
  );
}

/**
 * Picked from the props of NewPassphrase, so that it can spread its remaining props into the
 * buttons; the extra ones are ignored there.
 */
type ButtonsProps = Pick<NewPassphraseProps, 'action' | 'onSubmit' | 'wayBack' | 'onLeave' | 'isBusy'>;

export const KeySheetButtons = ({ action, onSubmit, wayBack, onLeave, isBusy }: ButtonsProps) => (
  <ButtonPair>
    <ActionButton title={wayBack} look="second" onPress={onLeave} disabled={isBusy} style={half} />
    <ActionButton title={action} onPress={onSubmit} disabled={isBusy} style={half} />
  </ButtonPair>
);

/**
 * Can be rendered unconditionally by the forms: with an empty string it yields null, and the
 * content's gap adds no space for it.
 */
export function KeySheetError({ children }: { children: string }) {
  const { colors } = useTheme();
  if (!children) return null;
  return (
    <QueltResponsiveText role="alert" Subhead color={colors.soft_red} style={styles.centred}>
      {children}
    </QueltResponsiveText>
  );
}

/**
 * `gap` in `content` sets the distance between the parts of a form, which is why they bring no
 * outer margins. `flex: 1` in `warningText` keeps a long warning beside its sign and makes it wrap
 * there.
 */
const styles = StyleSheet.create({
  content: { padding: SPACING_24, paddingTop: SPACING_8, gap: SPACING_12 },
  head: { alignItems: 'center', gap: SPACING_8 },
  badge: { width: 80, height: 80, borderRadius: 40, alignItems: 'center', justifyContent: 'center' },
  centred: CENTRED,
  warning: { flexDirection: 'row', gap: SPACING_8, padding: SPACING_12, borderRadius: 12, backgroundColor: 'rgba(255, 100, 100, 0.1)' },
  warningText: { flex: 1, ...EVEN },
  field: { gap: SPACING_4 },
  input: { height: 52, borderWidth: 1, borderRadius: 12, paddingHorizontal: SPACING_16, fontFamily: 'Quelt-Regular', fontSize: 17 },
});
