import { Header, QueltText, useTheme } from '@/ui/design';

/** A screen's title in the middle of a row of the kit's header. */
export function HeaderCenterTitle({ title }: { title?: string }) {
  const { colors } = useTheme();
  return (
    <Header.Center>
      <QueltText role="heading" BodyEmphasized numberOfLines={1} color={colors.labels_primary} style={{ maxWidth: '70%' }}>
        {title}
      </QueltText>
    </Header.Center>
  );
}
