import { QueltText, SPACING_16, useTheme } from '@/ui/design';

/** What a card of rows is called. It stands above the card, in line with the words of the rows. */
export function CardHeading({ children }: { children: string }) {
  const { colors } = useTheme();
  return (
    <QueltText role="heading" SubheadEmphasized color={colors.labels_secondary} style={{ paddingHorizontal: SPACING_16 }}>
      {children}
    </QueltText>
  );
}
