import { StyleSheet, View } from 'react-native';
import { useGlobalState } from '@/api/session/global-state';
import { fullName } from '@/data/people/full-name';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { ProfileCard } from '@/ui/components/rows/ProfileCard';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';

/** Opened by the link "account". */
export function AccountScreen() {
  const { colors: appColors } = useAppTheme();
  const { userData } = useGlobalState();
  const rows = [
    ['Username', `@${userData.alias || ''}`],
    ['Display name', fullName(userData) || 'Not set'],
    ['Email', userData.email || 'Not set'],
    ['Phone', userData.phone || 'Not set'],
  ];
  return (
    <ScreenFrame title="Account" scrolls>
      <ProfileCard caption="Account Information">
        {rows.map(([label, value]) => (
          <View key={label} style={styles.row}>
            <MivraText Headline color={appColors.figure_gray}>
              {label}
            </MivraText>
            <MivraText Callout numberOfLines={1} color={appColors.figure_secondary} style={{ flexShrink: 1 }}>
              {value}
            </MivraText>
          </View>
        ))}
      </ProfileCard>
    </ScreenFrame>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', gap: 16, minHeight: 48 },
});
