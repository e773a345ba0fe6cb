import { StyleSheet, View } from 'react-native';
import { QueltText, useTheme } from '@/ui/design';

/** The start of a day, or of what is still unread. */
export function DateSeparator({ dateText, isUnreadMarker }: { dateText: string; isUnreadMarker: boolean }) {
  const { colors } = useTheme();
  const rule = <View style={[styles.rule, { backgroundColor: isUnreadMarker ? colors.primary_accent_blue : colors.border_secondary }]} />;
  return (
    <View style={styles.line}>
      {rule}
      <QueltText FootnoteEmphasized color={isUnreadMarker ? colors.primary_accent_blue : colors.labels_secondary}>
        {dateText}
      </QueltText>
      {rule}
    </View>
  );
}

const styles = StyleSheet.create({
  line: { flexDirection: 'row', alignItems: 'center', gap: 16, paddingVertical: 12 },
  rule: { flex: 1, height: 1 },
});
