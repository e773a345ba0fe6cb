import { Children, isValidElement, type ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';
import { BorderedListCard } from './BorderedListCard';

/** A caption over a card of rows. */
export function ProfileCard({ caption, children }: { caption?: string; children: ReactNode }) {
  const { colors: appColors } = useAppTheme();
  return (
    <View style={{ gap: 8 }}>
      {caption && (
        <MivraText Body role="heading" color={appColors.figure_secondary} style={styles.inset}>
          {caption}
        </MivraText>
      )}
      <BorderedListCard>
        {Children.toArray(children).map((row, at) => (
          // Keyed by the row: one that is added in between must not mount the others again, or a field among them would lose the focus.
          <View
            key={isValidElement(row) ? row.key : at}
            style={at > 0 && { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: appColors.border_secondary }}
          >
            {row}
          </View>
        ))}
      </BorderedListCard>
    </View>
  );
}

const styles = StyleSheet.create({ inset: { paddingHorizontal: 16 } });
