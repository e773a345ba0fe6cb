/*
 * Renders what useSafetyNumber reports and keeps no state of its own. While the number loads, a
 * waiting text takes the place of everything. During an update the number stays on the screen with
 * both buttons disabled, so the person still sees what they are marking.
 */
import { StyleSheet, View } from 'react-native';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { Waiting } from '@/ui/components/waiting/Waiting';
import { QueltText, SPACING_4, SPACING_12, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { useSafetyNumber } from './use-safety-number';

type Props = { isShown: boolean; contactId: string | undefined; name: string };

/**
 * Gives 'one device' for 1 and digits for all else, such as '0 devices' or '3 devices'.
 */
const count = (devices: number) => (devices === 1 ? 'one device' : `${devices} devices`);

/** The number that a person shares with a contact, and whether they have compared it. */
export function SafetyNumberComparison({ isShown, contactId, name }: Props) {
  const { colors } = useTheme();
  const { number, isFound, busy, error, load, mark } = useSafetyNumber(isShown, contactId);
  if (busy === 'loading') return <Waiting text="Loading safety number..." />;
  const isVerified = number?.isVerified ?? false;
  // Both counts come from one list of identities. With five entries, two of them the contact's,
  // theirs is 2 and own is 1 + 5 - 2 = 4, where the 1 stands for the device in hand. Without a
  // number the counts would be 0 and 1, but the sentence that uses them isn't shown then.
  const theirs = number?.identities.filter(({ userId }) => userId === contactId).length ?? 0;
  const own = 1 + (number?.identities.length ?? 0) - theirs;
  const action = isVerified ? 'Mark Unverified' : 'Mark Verified';
  // The digits are cut into groups of up to five: '123456789012' becomes '12345 67890 12'. Marking
  // needs a number on the screen, and refreshing needs a contact whose number was found. While an
  // update runs, the first button says so in place of its action.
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
      {number && (
        <QueltText SubheadRegular color={colors.text_secondary} style={styles.centred}>
          {`You use ${count(own)}, ${name} ${count(theirs)}. If that is more than you both know of, somebody else may be reading.`}
        </QueltText>
      )}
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

/**
 * Digits of equal width keep the groups in straight columns, which makes two screens easier to
 * compare.
 */
const styles = StyleSheet.create({
  // Lower than other buttons, so that both fit into the sheet.
  button: { minHeight: 44 },
  centred: CENTRED,
  card: { alignItems: 'center', gap: SPACING_4, padding: SPACING_12, borderRadius: 12 },
  // Four groups of digits in a line.
  number: { maxWidth: 240, textAlign: 'center', fontVariant: ['tabular-nums'] },
  status: { flexDirection: 'row', justifyContent: 'space-between', paddingHorizontal: SPACING_4 },
});
