import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { type GlyphName, QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { ConversationBaseButton } from './ConversationBaseButton';
import { RowDisc } from './RowDisc';
import { RowEnd } from './SettingsCard';

type Props = {
  icon?: GlyphName;
  /** in the icon's place */
  start?: ReactNode;
  label: string;
  text?: string;
  /** its place in a group of rows: 0 the first, -1 the last, nothing when it stands alone */
  index?: number;
  /** Sheets have a lighter ground than screens. */
  isInSheet?: boolean;
  onPress: () => void;
};

/** A row that leads to another screen or sheet. */
export function ActionRow({ icon, start, label, text, index, isInSheet = false, onPress }: Props) {
  const { colors } = useTheme();
  return (
    <ConversationBaseButton
      onPress={onPress}
      index={index}
      leftContent={start ?? (icon && <RowDisc glyph={icon} />)}
      rightContent={<RowEnd />}
      style={[styles.row, { backgroundColor: isInSheet ? colors.background_tertiary : colors.background_grouped_secondary }]}
    >
      <QueltText BodyRegular numberOfLines={1}>
        {label}
      </QueltText>
      {text && (
        <QueltText SubheadRegular numberOfLines={1} color={colors.figure_secondary}>
          {text}
        </QueltText>
      )}
    </ConversationBaseButton>
  );
}

const styles = StyleSheet.create({
  row: { gap: SPACING_12, paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 },
});
