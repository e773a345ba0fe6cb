import { StyleSheet, View } from 'react-native';
import { SPACING_4, SPACING_8, useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';

/** Says that neither this device nor the server has a file. `isSmall` where there is room for one line of words. */
export function MissingNotice({ isSmall = false }: { isSmall?: boolean }) {
  const { colors } = useTheme();
  return (
    <View style={[styles.notice, isSmall && styles.small, { backgroundColor: colors.soft_red }]}>
      <MivraText Subhead_strong={!isSmall} Caption1_strong={isSmall} numberOfLines={1} color="#fff" style={styles.centred}>
        Media Missing
      </MivraText>
      {!isSmall && (
        <MivraText Caption2 color="rgba(255, 255, 255, 0.8)" style={[styles.centred, { marginTop: SPACING_4 }]}>
          Request the user to send it again
        </MivraText>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  notice: { paddingHorizontal: 16, paddingVertical: 12, borderRadius: 8 },
  small: { paddingHorizontal: SPACING_8, paddingVertical: SPACING_4 },
  centred: { textAlign: 'center' },
});
