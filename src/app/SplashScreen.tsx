/*
 * Fills the screen with the theme's elevated surface colour and puts the loader on it.
 */
import { View } from 'react-native';
import { AppLoader } from '@/ui/components/waiting/AppLoader';
import { useTheme } from '@/ui/design';

export function SplashScreen() {
  const { colors } = useTheme();
  return (
    <View style={{ flex: 1, backgroundColor: colors.surface_elevated }}>
      <AppLoader />
    </View>
  );
}
