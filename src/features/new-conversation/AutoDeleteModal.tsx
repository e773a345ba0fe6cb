/*
 * Draws the auto-delete times as radio rows for a bottom sheet. The same `autoDeleteOptions` feed
 * the rows and `autoDeleteLabel`, so a settings row outside the sheet uses the same words as the
 * sheet. The list holds no state: the current value comes in as a prop, and a press hands the
 * whole option back to the caller.
 */
import { BottomSheetFlatList } from '@gorhom/bottom-sheet';
import { StyleSheet } from 'react-native';
import { AppIconComponent } from '@/ui/components/AppIconComponent';
import { ConversationBaseButton } from '@/ui/components/ConversationBaseButton';
import { icons } from '@/ui/components/icons';
import { QueltText, SPACING_16, SPACING_24, useTheme } from '@/ui/design';

export type AutoDeleteOption = { id: string; label: string; value: string };

/**
 * The value doubles as the id by which the list keys its rows, so each value may occur only once
 * among the options.
 */
const option = (value: string, label: string): AutoDeleteOption => ({ id: value, label, value });

/** After how long messages delete themselves. The values are codes that the server reads. */
export const autoDeleteOptions = [
  option('custom', 'Set Custom Time'),
  option('5m', '5 Minutes'),
  option('1m', '1 Minute'),
  option('30s', '30 Seconds'),
  option('10s', '10 Seconds'),
  option('5s', '5 Seconds'),
  option('off', 'Off'),
];

/**
 * `'30s'` gives `30 Seconds`. `undefined` and a code that isn't among the options both give `Off`.
 */
export const autoDeleteLabel = (value: string | undefined) => autoDeleteOptions.find((entry) => entry.value === value)?.label ?? 'Off';

/**
 * Without a selected option the component takes `off`, so a row is checked before anything has
 * been chosen.
 */
type Props = { onSelectOption: (option: AutoDeleteOption) => void; selectedAutoDeleteOption?: string };

/** What the auto-delete sheet holds. Whoever shows the sheet closes it. */
export function AutoDeleteModal({ onSelectOption, selectedAutoDeleteOption = 'off' }: Props) {
  const { colors } = useTheme();
  // The last row gets the index -1 in place of its position: the seven options are numbered 0 to
  // 5, and `Off` gets -1.
  return (
    <BottomSheetFlatList<AutoDeleteOption>
      data={autoDeleteOptions}
      keyExtractor={({ id }: AutoDeleteOption) => id}
      ListHeaderComponent={
        <QueltText FootnoteRegular color={colors.figure_secondary} style={styles.text}>
          All new messages in this chat will automatically delete messages in the group for everyone after selected duration
        </QueltText>
      }
      renderItem={({ item, index }: { item: AutoDeleteOption; index: number }) => (
        <ConversationBaseButton
          role="radio"
          aria-checked={item.value === selectedAutoDeleteOption}
          index={index === autoDeleteOptions.length - 1 ? -1 : index}
          onPress={() => onSelectOption(item)}
          rightContent={item.value === selectedAutoDeleteOption && <AppIconComponent name={icons.check} size={16} />}
          style={[styles.row, { backgroundColor: colors.background_tertiary }]}
        >
          <QueltText BodyRegular>{item.label}</QueltText>
        </ConversationBaseButton>
      )}
      contentContainerStyle={styles.list}
    />
  );
}

/**
 * The rows have no vertical padding, so `minHeight` sets their usual height, and the gap of 1
 * leaves a thin line between them.
 */
const styles = StyleSheet.create({
  list: { gap: 1, paddingHorizontal: SPACING_16, paddingBottom: SPACING_24 },
  text: { textAlign: 'center', paddingHorizontal: SPACING_24, paddingBottom: SPACING_16 },
  row: { paddingHorizontal: SPACING_16, minHeight: 52, paddingVertical: 0 },
});
