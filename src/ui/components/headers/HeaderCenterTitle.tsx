import { Header, QueltText, useTheme } from '@/ui/design';
import { ScreenTitle } from '../frames/ScreenTitle';

/** A screen's title in the middle of a row of the kit's header. */
export function HeaderCenterTitle({ title, subtitle }: { title?: string; subtitle?: string }) {
  const { colors } = useTheme();
  return (
    <Header.Center>
      <ScreenTitle title={title} BodyEmphasized color={colors.labels_primary} style={{ maxWidth: '70%' }} />
      {subtitle ? (
        <QueltText FootnoteRegular numberOfLines={1} color={colors.labels_secondary} style={{ maxWidth: '70%' }}>
          {subtitle}
        </QueltText>
      ) : null}
    </Header.Center>
  );
}
