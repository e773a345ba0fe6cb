import { ActivityIndicator, View } from 'react-native';
import { QueltText, SPACING_24, useTheme } from '@/ui/design';

/** Stands in a tab that has nothing to show, or nothing yet. */
export function TabNote({ text, isLoading = false }: { text: string; isLoading?: boolean }) {
  const { colors } = useTheme();
  return (
    <View style={{ alignItems: 'center', padding: SPACING_24 }}>
      {isLoading ? (
        <ActivityIndicator aria-label="Loading" size="large" color={colors.figure_secondary} />
      ) : (
        <QueltText BodyRegular role="status" color={colors.figure_secondary}>
          {text}
        </QueltText>
      )}
    </View>
  );
}
