import { View } from 'react-native';
import { Waiting } from '@/ui/components/waiting/Waiting';
import { QueltText, SPACING_24, useTheme } from '@/ui/design';

/** Stands in a tab that has nothing to show, or nothing yet. */
export function TabNote({ text, isLoading = false }: { text: string; isLoading?: boolean }) {
  const { colors } = useTheme();
  if (isLoading) return <Waiting />;
  return (
    <View style={{ alignItems: 'center', padding: SPACING_24 }}>
      <QueltText BodyRegular role="status" color={colors.figure_secondary}>
        {text}
      </QueltText>
    </View>
  );
}
