import { useNavigation } from '@react-navigation/native';
import { ROUTES } from '@/navigation/routes';
import { alerts } from '@/platform/alerts';
import { Button, GLYPHS, ListCard, useTheme } from '@/ui/design';
import { SettingsFrame, SettingsSection } from './SettingsFrame';
import { THEME_LABELS, type ThemeChoice, useThemeChoice } from './theme-choice';
import { useSignOut } from './use-sign-out';

export function SettingScreen() {
  const { colors } = useTheme();
  const navigation = useNavigation<{ navigate(name: string): void }>();
  const { choice, chooseTheme } = useThemeChoice();
  const { handleLogout } = useSignOut();

  const openAppearance = () =>
    alerts.show(
      'Appearance',
      undefined,
      (Object.keys(THEME_LABELS) as ThemeChoice[]).map((next) => ({ text: THEME_LABELS[next], onPress: () => chooseTheme(next) })),
      { isOptional: true },
    );

  return (
    <SettingsFrame title="Settings">
      <SettingsSection heading="Account settings">
        <ListCard
          title="Data and storage"
          isLeftIcon
          leftIconName={GLYPHS['arrow-up-down-circle-fill'].char}
          leftIconColor={colors.labels_secondary}
          isRightIcon
          rightIconName={GLYPHS['chevron-right'].char}
          wrapperStyle={{ borderBottomWidth: 0 }}
          handlePressListCard={() => navigation.navigate(ROUTES.DATA_SETTINGS_SCREEN)}
        />
      </SettingsSection>
      <SettingsSection heading="App settings">
        <ListCard
          title="Appearance"
          subtitle={THEME_LABELS[choice]}
          tallList
          isLeftIcon
          leftIconName={GLYPHS['colour-fill'].char}
          leftIconColor={colors.colors_cyan}
          isRightIcon
          rightIconName={GLYPHS['chevron-right'].char}
          wrapperStyle={{ borderBottomWidth: 0 }}
          handlePressListCard={openAppearance}
        />
      </SettingsSection>
      <Button name="Logout" textColor={colors.colors_red} handlePressButton={handleLogout} />
    </SettingsFrame>
  );
}
