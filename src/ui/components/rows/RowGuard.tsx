import type { ReactNode } from 'react';
import { QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { Guard } from '../waiting/Guard';

type Props = { what: 'chat' | 'message' | 'person'; children: ReactNode };

/** An error boundary around a list's row: one that throws is replaced by a sentence, and the others stay. */
export const RowGuard = ({ what, children }: Props) => (
  <Guard what={what} instead={<Notice what={what} />}>
    {children}
  </Guard>
);

function Notice({ what }: Pick<Props, 'what'>) {
  const { colors } = useTheme();
  return (
    <QueltText SubheadItalic color={colors.figure_secondary} style={{ paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 }}>
      {`This ${what} can’t be shown.`}
    </QueltText>
  );
}
