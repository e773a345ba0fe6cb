import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useGlobalState } from '@/api/session/global-state';
import { COLUMN } from '@/platform/screen/screen-size';
import { HeaderCenterTitle } from '@/ui/components/headers/HeaderCenterTitle';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { CircleCard } from '@/ui/components/rows/CircleCard';
import { GLYPHS, Header, QueltText, SPACING_8, SPACING_12, SPACING_16, SPACING_32, useTheme } from '@/ui/design';

type FrameProps = {
  title: string;
  /** a text button at the right of the title that goes back too */
  done?: string;
  /** what happens before the screen is left by its back arrow */
  onLeave?: () => void;
  children: ReactNode;
};

/** A screen of the settings: its title with the way back, and sections that scroll. */
export function SettingsFrame({ title, done, onLeave, children }: FrameProps) {
  const { colors } = useTheme();
  const { statusBarvalue } = useGlobalState();
  const leave = useGoBack();
  const goBack = () => {
    onLeave?.();
    leave();
  };
  return (
    <View style={[styles.screen, { backgroundColor: colors.background_grouped_primary }]}>
      <Header statusBarValue={statusBarvalue} style={{ backgroundColor: colors.background_grouped_primary }}>
        <Header.Row>
          <Header.Left backIcon onBackPress={goBack} />
          <HeaderCenterTitle title={title} />
          {done && <Header.Right isButton buttonTitle={done} buttonTextColor={colors.blue} onButtonPress={goBack} />}
        </Header.Row>
      </Header>
      <ScrollView showsVerticalScrollIndicator={false} contentContainerStyle={styles.sections}>
        {children}
      </ScrollView>
    </View>
  );
}

/** A caption, a card of rows and a footnote. */
export function SettingsSection({ heading, footnote, children }: { heading?: string; footnote?: string; children: ReactNode }) {
  const { colors } = useTheme();
  return (
    <View style={styles.section}>
      {heading && (
        <QueltText role="heading" SubheadEmphasized color={colors.labels_secondary} style={styles.inset}>
          {heading}
        </QueltText>
      )}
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
  screen: { flex: 1 },
  sections: { flexGrow: 1, ...COLUMN, padding: SPACING_16, gap: SPACING_32 },
  section: { gap: SPACING_8 },
  inset: { paddingHorizontal: SPACING_16 },
  note: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, borderRadius: 16, padding: SPACING_16 },
  noteText: { flex: 1 },
});
