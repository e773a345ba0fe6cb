import { Children, isValidElement, type ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';
import { BorderedListCard } from './BorderedListCard';
import { CardHeading } from './CardHeading';

type Props = {
  heading?: string;
  /** larger, for a card that has the screen to itself */
  caption?: string;
  children: ReactNode;
};

/** Rows within an edge, with what they are called above them. */
export function ProfileCard({ heading, caption, children }: Props) {
  const { colors: appColors } = useAppTheme();
  return (
    <View style={{ gap: 8 }}>
      {heading && <CardHeading>{heading}</CardHeading>}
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
