import { useNavigation } from '@react-navigation/native';
import { View } from 'react-native';
import { ROUTES } from '@/navigation/routes';
import { alerts } from '@/platform/system/alerts';
import { Button, useTheme } from '@/ui/design';
import { SettingsFrame, SettingsSection } from './SettingsFrame';
import { SettingsRows } from './SettingsRows';
import { THEME_LABELS, type ThemeChoice, useThemeChoice } from './theme-choice';
import { useSignOut } from './use-sign-out';

export function SettingScreen() {
  const { colors } = useTheme();
  const navigation = useNavigation();
  const { choice, chooseTheme } = useThemeChoice();
  const { handleLogout, isSending } = useSignOut();

  const openAppearance = () =>
    alerts.show(
      'Appearance',
      undefined,
      (Object.keys(THEME_LABELS) as ThemeChoice[]).map((next) => ({
        text: THEME_LABELS[next],
        isChosen: next === choice,
        onPress: () => chooseTheme(next),
      })),
      { isOptional: true },
    );

  return (
    <SettingsFrame title="Settings">
      <SettingsSection heading="Account settings">
        <SettingsRows
          rows={[
            {
              title: 'Account',
              glyph: 'person-text-rectangle-fill',
              glyphColor: colors.blue,
              onPress: () => navigation.navigate(ROUTES.ACCOUNT_SETTINGS_SCREEN),
            },
            {
              title: 'Privacy & Safety',
              glyph: 'hand-raised-palm-facing-fill',
              glyphColor: colors.red,
              onPress: () => navigation.navigate(ROUTES.PRIVACY_SETTINGS_SCREEN),
            },
            {
              title: 'Devices',
              glyph: 'laptop-phone',
              glyphColor: colors.colors_blue_tertiary,
              onPress: () => navigation.navigate(ROUTES.DEVICE_SYNC_SCREEN),
            },
            {
              title: 'Data and storage',
              glyph: 'arrow-up-down-circle-fill',
              glyphColor: colors.labels_secondary,
              onPress: () => navigation.navigate(ROUTES.DATA_SETTINGS_SCREEN),
            },
          ]}
        />
      </SettingsSection>
      <SettingsSection heading="App settings">
        <SettingsRows
          rows={[
            {
              title: 'Appearance',
              subtitle: THEME_LABELS[choice],
              glyph: 'colour-fill',
              glyphColor: colors.colors_cyan,
              onPress: openAppearance,
            },
          ]}
        />
      </SettingsSection>
      <View>
        <Button
          name={isSending ? 'Sending your last messages…' : 'Logout'}
          textColor={colors.button_destructive_bg_prominent}
          containerStyle={{ borderRadius: 16, backgroundColor: colors.background_grouped_secondary }}
          handlePressButton={handleLogout}
        />
      </View>
    </SettingsFrame>
  );
}
