/*
 * Draws one row of a list in which a name is chosen, or a row that leads elsewhere. `isAction` on
 * the item settles the role, the mark at the end and which callback a press reaches. The choice
 * itself lives with the caller, who passes it back as `selectedValue`.
 */
import { type StyleProp, StyleSheet, type TextStyle, View, type ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';
import { AppIconComponent, type AppIconName } from '../icons/AppIconComponent';

export type SelectableItem = {
  /**
   * Serves as the text, as the value handed to `onSelect` and as what is compared with
   * `selectedValue`, so two items of the same name would both show as chosen.
   */
  name: string;
  icon?: AppIconName;
  /** The row leads somewhere instead of being a choice. */
  isAction?: boolean;
  /**
   * Drawn only when `isAction` is set; a choice has the ring in that place.
   */
  actionIcon?: AppIconName;
};

type Props = {
  item: SelectableItem;
  index?: number;
  selectedValue?: string;
  onSelect?: (name: string) => void;
  onNavigate?: () => void;
  onModalClose?: () => void;
  textStyle?: StyleProp<TextStyle>;
  containerStyle?: StyleProp<ViewStyle>;
  selectedIndicatorStyle?: StyleProp<ViewStyle>;
};

export function SelectableListItem({ item, selectedValue, onSelect, onNavigate, onModalClose, ...looks }: Props) {
  const { colors: appColors } = useAppTheme();
  const isChosen = item.name === selectedValue;
  const color = isChosen ? appColors.figure_gray : appColors.figure_secondary;
  // An action calls `onNavigate` and never `onSelect`. Either way `onModalClose` follows, after
  // the other callback has returned, and it does not wait for a promise.
  const press = () => {
    if (item.isAction) onNavigate?.();
    else onSelect?.(item.name);
    onModalClose?.();
  };
  // An action row is a button and has no checked state. In a radio row the ring is 3 thick when
  // chosen and 1 otherwise, in the colour of the name.
  return (
    <Touchable
      role={item.isAction ? 'button' : 'radio'}
      aria-checked={item.isAction ? undefined : isChosen}
      onPress={press}
      style={[styles.row, looks.containerStyle]}
    >
      <View style={styles.name}>
        {item.icon && <AppIconComponent name={item.icon} size={16} />}
        <MivraText Body color={color} numberOfLines={1} style={[{ flexShrink: 1 }, looks.textStyle]}>
          {item.name}
        </MivraText>
      </View>
      {item.isAction ? (
        item.actionIcon && <AppIconComponent name={item.actionIcon} size={24} color={appColors.figure_secondary} />
      ) : (
        <View style={[styles.ring, { borderColor: color, borderWidth: isChosen ? 3 : 1 }, looks.selectedIndicatorStyle]} />
      )}
    </Touchable>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', minHeight: 44, gap: 8 },
  name: { flexDirection: 'row', alignItems: 'center', flexShrink: 1, gap: 8 },
  ring: { width: 20, height: 20, borderRadius: 10 },
});
