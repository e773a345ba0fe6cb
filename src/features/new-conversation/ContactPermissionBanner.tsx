/*
 * Shows a row that leads to the app's settings while the phone refuses access to the contacts. The
 * answer is cached under the shared permission key, so a later check under that key that finds the
 * access granted also takes the row away.
 */
import { useQuery } from '@tanstack/react-query';
import { StyleSheet, View } from 'react-native';
import { contactKeys } from '@/data/people/own-contacts';
import { useContactConfig } from '@/features/contacts/contact-config';
import { openAppSettings } from '@/platform/system/links';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { RowEnd } from '@/ui/components/rows/SettingsCard';
import { QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';

/** Asks for the address book when the phone refuses it. */
export function ContactPermissionBanner() {
  const { colors } = useTheme();
  const { deviceReader } = useContactConfig();
  // The check asks the device and not a server, so it also runs offline. A failed check isn't
  // repeated.
  const { data: isGranted } = useQuery({
    queryKey: contactKeys.permission,
    queryFn: () => deviceReader.checkPermission(),
    networkMode: 'always',
    retry: false,
  });
  // Compared with `false` and not merely negated: `isGranted` is `undefined` while the first check
  // runs or after it failed. Negation would count that as a refusal and flash the banner before
  // the answer is there.
  if (isGranted !== false) return null;
  return (
    <ConversationBaseButton
      onPress={openAppSettings}
      leftContent={
        <View aria-hidden style={[styles.sign, { backgroundColor: colors.red }]}>
          <QueltText BodyEmphasized color={colors.white}>
            !
          </QueltText>
        </View>
      }
      rightContent={<RowEnd />}
      style={[styles.banner, { backgroundColor: colors.background_grouped_secondary }]}
    >
      <QueltText BodyEmphasized>Access to Contacts</QueltText>
      <QueltText FootnoteRegular color={colors.figure_secondary}>
        Allow Mivra to access your contacts to find friends
      </QueltText>
      <QueltText FootnoteEmphasized color={colors.primary_accent_blue}>
        Allow in settings
      </QueltText>
    </ConversationBaseButton>
  );
}

const styles = StyleSheet.create({
  banner: { minHeight: 64, paddingHorizontal: SPACING_16, paddingVertical: SPACING_12, gap: SPACING_12 },
  sign: { width: 28, height: 28, borderRadius: 14, alignItems: 'center', justifyContent: 'center' },
});
