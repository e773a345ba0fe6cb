import type { ComponentProps, ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { ScreenFrame } from '@/ui/components/frames/ScreenFrame';
import { CardHeading } from '@/ui/components/rows/CardHeading';
import { CircleCard } from '@/ui/components/rows/CircleCard';
import { GLYPHS, QueltText, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { EVEN } from '@/ui/design/typography/line-ends';

type FrameProps = Omit<ComponentProps<typeof ScreenFrame>, 'scrolls' | 'isList'>;

/** A screen of the settings: sections that scroll. */
export const SettingsFrame = (props: FrameProps) => <ScreenFrame {...props} scrolls />;

/** A caption, a card of rows and a footnote. */
export function SettingsSection({ heading, footnote, children }: { heading?: string; footnote?: string; children: ReactNode }) {
  const { colors } = useTheme();
  return (
    <View style={styles.section}>
      {heading && <CardHeading>{heading}</CardHeading>}
      <CircleCard type="settings">{children}</CircleCard>
      {footnote && (
        <QueltText FootnoteRegular color={colors.labels_secondary} style={styles.inset}>
          {footnote}
        </QueltText>
      )}
    </View>
  );
}

/** Stands first, where it is read before anything is chosen: nobody should rely on a choice that isn't kept. */
export function NotKeptNote() {
  const { colors } = useTheme();
  return (
    <View style={[styles.note, { backgroundColor: colors.primary_accent_blue_15 }]}>
      <QueltText BodyEmphasized aria-hidden color={colors.primary_accent_blue}>
        {GLYPHS['exclamation-mark-circle-fill'].char}
      </QueltText>
      <QueltText SubheadRegular style={styles.noteText}>
        Mivra doesn't keep or apply what is set here yet.
      </QueltText>
    </View>
  );
}

const styles = StyleSheet.create({
  section: { gap: SPACING_8 },
  inset: { paddingHorizontal: SPACING_16, ...EVEN },
  note: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, borderRadius: 16, padding: SPACING_16 },
  noteText: { flex: 1, ...EVEN },
});
