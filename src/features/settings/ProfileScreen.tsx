import { View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { QueltText, SPACING_16, useTheme } from '@/ui/design';

export function ProfileScreen() {
  const { colors } = useTheme();
  const { top } = useSafeAreaInsets();
  return (
    <View style={{ flex: 1, paddingTop: top + SPACING_16, paddingHorizontal: SPACING_16, backgroundColor: colors.surface_elevated }}>
      <QueltText LargeTitle_Emphasized accessibilityRole="header">
        You
      </QueltText>
    </View>
  );
}
