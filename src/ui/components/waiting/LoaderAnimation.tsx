import { StyleSheet, View } from 'react-native';
import { QueltText, SPACING_2, SPACING_4, useTheme } from '@/ui/design';
import { LoaderBar } from './LoaderBar';

export function LoaderAnimation() {
  const { colors } = useTheme();
  return (
    <View role="status" style={styles.loader}>
      <QueltText Caption1Emphasized color={colors.labels_primary} style={{ marginBottom: SPACING_2 }}>
        Loading
      </QueltText>
      <LoaderBar width={64} height={4} radius={2} style={{ marginBottom: SPACING_4 }} />
    </View>
  );
}

const styles = StyleSheet.create({ loader: { flex: 1, alignItems: 'center', justifyContent: 'center' } });
