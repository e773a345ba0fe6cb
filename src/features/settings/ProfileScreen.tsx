import { useNavigation } from '@react-navigation/native';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useUser } from '@/chat/store/chat-store';
import { ROUTES } from '@/navigation/routes';
import { Touchable } from '@/platform/screen/touchable';
import { GLYPHS, QueltText, useTheme } from '@/ui/design';
import { UserInfoCard } from './UserInfoCard';

/** The tab "You". */
export function ProfileScreen() {
  const { colors } = useTheme();
  const { top } = useSafeAreaInsets();
  const user = useUser();
  const navigation = useNavigation();
  return (
    <ScrollView
      alwaysBounceVertical={false}
      style={{ backgroundColor: colors.fill_primary }}
      contentContainerStyle={[styles.screen, { paddingTop: top }]}
    >
      <UserInfoCard status={user ? 'online' : 'offline'} />
      <Touchable
        role="button"
        activeOpacity={0.7}
        onPress={() => navigation.navigate(ROUTES.EDIT_PROFILE_SCREEN)}
        style={[styles.pill, { backgroundColor: colors.fill_tertiary }]}
      >
        <QueltText BodyEmphasized aria-hidden>
          {GLYPHS['edit-fill'].char}
        </QueltText>
        <QueltText BodyEmphasized>Edit profile</QueltText>
      </Touchable>
      <View style={styles.row}>
        <IconButton glyph="qr-code" label="QR code" onPress={() => navigation.navigate(ROUTES.MY_QR_CODE_SCREEN)} />
        <View style={[styles.divider, { backgroundColor: colors.separator_non_opaque }]} />
        <IconButton glyph="settings" label="Settings" onPress={() => navigation.navigate(ROUTES.SETTINGS_SCREEN)} />
      </View>
    </ScrollView>
  );
}

function IconButton({ glyph, label, onPress }: { glyph: 'qr-code' | 'settings'; label: string; onPress: () => void }) {
  return (
    <Touchable role="button" aria-label={label} activeOpacity={0.7} onPress={onPress} style={styles.button}>
      <QueltText Title2_Emphasized aria-hidden>
        {GLYPHS[glyph].char}
      </QueltText>
      <QueltText FootnoteRegular>{label}</QueltText>
    </Touchable>
  );
}

const styles = StyleSheet.create({
  screen: { flexGrow: 1, alignItems: 'center', paddingBottom: 16, overflow: 'hidden' },
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    minHeight: 44,
    marginTop: 24,
    paddingHorizontal: 20,
    borderRadius: 22,
  },
  row: { flexDirection: 'row', alignItems: 'center', gap: 8, marginTop: 24 },
  divider: { width: 1, height: 32 },
  button: { minWidth: 88, minHeight: 56, alignItems: 'center', justifyContent: 'center', gap: 4 },
});
