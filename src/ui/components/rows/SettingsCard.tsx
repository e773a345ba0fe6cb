/*
 * Builds grouped settings: a card that puts lines between its rows, and the rows to fill it.
 * `SwitchRow` is a `SettingsRow` with the switch role and a switch at its end, and `SettingsRow`
 * in turn fills in a `ConversationBaseButton`. `RowEnd` is an end for rows that open something.
 * None of them keeps state, so a setting changes on screen only when the caller passes its new
 * value.
 */
import { Children, type ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { GLYPHS, type GlyphName, QueltText, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { Separator } from '@/ui/design/components/Separator';
import { EVEN } from '@/ui/design/typography/line-ends';
import { CardHeading } from './CardHeading';
import { ConversationBaseButton } from './ConversationBaseButton';
import { RowDisc } from './RowDisc';
import { RowSwitch } from './RowSwitch';

/** A group of rows under its title. */
export function SettingsCard({ title, note, children }: { title?: string; note?: string; children: ReactNode }) {
  const { colors } = useTheme();
  // `toArray` drops null, undefined and booleans, so a row left out by a condition leaves no stray
  // line behind. A fragment is not opened up: it counts as one row, with no lines inside it.
  const rows = Children.toArray(children);
  return (
    <View style={styles.group}>
      {title && <CardHeading>{title}</CardHeading>}
      <View style={[styles.card, { backgroundColor: colors.background_grouped_secondary }]}>
        {rows.map((row, at) => (
          <View key={at}>
            {at > 0 && <Separator style={styles.line} />}
            {row}
          </View>
        ))}
      </View>
      {note && (
        <QueltText FootnoteRegular color={colors.labels_secondary} style={styles.beside}>
          {note}
        </QueltText>
      )}
    </View>
  );
}

type RowProps = {
  label: string;
  text?: string;
  glyph?: GlyphName;
  /** in the glyph's place */
  start?: ReactNode;
  /** what a screen reader takes the row for; `isOn` is its state */
  role?: 'button' | 'radio' | 'switch';
  /**
   * Reaches screen readers only for the roles "radio" and "switch"; for a button it is ignored.
   */
  isOn?: boolean;
  end: ReactNode;
  onPress: () => void;
};

export function SettingsRow({ label, text, glyph, start, role = 'button', isOn, end, onPress }: RowProps) {
  const { colors } = useTheme();
  // `start` wins over `glyph`, which is used only when `start` is null or undefined. No `index` is
  // passed on, so the base row treats each of these as a row alone.
  return (
    <ConversationBaseButton
      role={role}
      // A button is called by all that it says, also how the setting stands.
      aria-label={role === 'button' ? undefined : label}
      aria-checked={role === 'button' ? undefined : isOn}
      onPress={onPress}
      leftContent={start ?? (glyph && <RowDisc glyph={glyph} />)}
      rightContent={end}
      style={styles.row}
    >
      <QueltText BodyRegular>{label}</QueltText>
      {text && (
        <QueltText FootnoteRegular color={colors.figure_secondary}>
          {text}
        </QueltText>
      )}
    </ConversationBaseButton>
  );
}

/**
 * Both are required here: a press calls `onChange` with the opposite of `isOn`, and the row stays
 * as it was until the caller passes that value back.
 */
type SwitchProps = Pick<RowProps, 'label' | 'text' | 'glyph' | 'start'> & { isOn: boolean; onChange: (isOn: boolean) => void };

/** The whole row is the switch; its end shows how it stands. */
export const SwitchRow = ({ isOn, onChange, ...row }: SwitchProps) => (
  <SettingsRow {...row} role="switch" isOn={isOn} onPress={() => onChange(!isOn)} end={<RowSwitch isOn={isOn} />} />
);

/** Says what a row is set to, and that it leads on. */
export function RowEnd({ value }: { value?: string }) {
  const { colors } = useTheme();
  // The chevron is hidden from screen readers, so that only the value is read as part of the row.
  return (
    <View style={styles.end}>
      {value && (
        <QueltText BodyRegular color={colors.figure_secondary}>
          {value}
        </QueltText>
      )}
      <QueltText BodyEmphasized aria-hidden color={colors.labels_tertiary}>
        {GLYPHS['chevron-right'].char}
      </QueltText>
    </View>
  );
}

/**
 * `row` is handed on as the caller's style and so replaces the base row's padding and gap. The
 * card's `overflow` clips what its rows draw beyond the round corners.
 */
const styles = StyleSheet.create({
  group: { gap: SPACING_8 },
  beside: { paddingHorizontal: SPACING_16, ...EVEN },
  card: { borderRadius: 16, overflow: 'hidden' },
  line: { marginLeft: SPACING_16 },
  row: { paddingHorizontal: SPACING_16, paddingVertical: SPACING_12, minHeight: 56, gap: SPACING_12 },
  end: { flexDirection: 'row', alignItems: 'center', gap: SPACING_8 },
});
