/*
 * Turns plain row descriptions into the ListCard elements of one card. The fields that a row
 * carries decide its right side: a press gives a chevron, isChosen a checkmark, and onToggle a
 * switch. The place in the list decides the corners and the line below, so the rows of a card have
 * to be passed together.
 */
import type { ColorValue } from 'react-native';
import { cornersOf } from '@/ui/components/rows/CircleCard';
import { GLYPHS, type GlyphName, ListCard, useTheme } from '@/ui/design';
import { useSeparator } from '@/ui/design/theme/separator';

export type SettingsRow = {
  title: string;
  titleColor?: ColorValue;
  subtitle?: string;
  glyph?: GlyphName;
  glyphColor?: ColorValue;
  /** a row with a press leads on, unless it is a choice */
  onPress?: () => void;
  /**
   * False differs from absent: false hides the right icon even on a row with a press, while
   * undefined leaves the chevron to onPress.
   */
  isChosen?: boolean;
  /** makes the row a switch */
  isOn?: boolean;
  onToggle?: (isOn: boolean) => void;
};

/** The rows of one card, with a line between them. */
export function SettingsRows({ rows }: { rows: SettingsRow[] }) {
  const { colors } = useTheme();
  const line = useSeparator();
  // The title is also the React key, so titles in one list must differ. Of three rows, those at 0
  // and 1 get a line below and the one at 2 gets none.
  return rows.map(({ title, titleColor, subtitle, glyph, glyphColor, onPress, isChosen, isOn, onToggle }, at) => (
    <ListCard
      key={title}
      title={title}
      titleColor={titleColor}
      subtitle={subtitle}
      tallList={subtitle !== undefined}
      isLeftIcon={Boolean(glyph)}
      leftIconName={glyph && GLYPHS[glyph].char}
      leftIconColor={glyphColor}
      isRightIcon={isChosen ?? Boolean(onPress)}
      rightIconName={GLYPHS[isChosen ? 'checkmark' : 'chevron-right'].char}
      righticonColor={isChosen ? colors.primary_accent_blue : undefined}
      isChosen={isChosen}
      showToggle={Boolean(onToggle)}
      toggleValue={isOn}
      onToggleChange={onToggle}
      switchSize="small"
      trackColorTrue={colors.colors_green}
      handlePressListCard={onPress}
      containerStyle={cornersOf(at, rows.length)}
      wrapperStyle={{ borderBottomWidth: at < rows.length - 1 ? line.width : 0 }}
    />
  ));
}
