/*
 * Shows options as a scrolling list of radio rows, with a check mark at the one whose value equals
 * `selected`. A press hands the whole option to `onSelect`, and the mark moves once the caller
 * passes the new value.
 */
import { FlatList, StyleSheet } from 'react-native';
import { QueltText, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import { CENTRED } from '@/ui/design/typography/line-ends';
import { AppIconComponent } from '../icons/AppIconComponent';
import { icons } from '../icons/icons';
import { ConversationBaseButton, placeAmong } from '../rows/ConversationBaseButton';

type Choice<Value> = { id: string; label: string; value: Value };
type Props<Option> = {
  options: Option[];
  /**
   * Takes the type of the options' own values, so a value that no option could have is a type
   * error. Null may be a value like the others.
   */
  selected: Option extends Choice<infer Value> ? Value : never;
  onSelect: (option: Option) => void;
  /** above the options */
  text?: string;
};

/** One choice of several, for a bottom sheet. Whoever shows the sheet closes it. */
export function SheetChoices<Option extends Choice<string | null>>({ options, selected, onSelect, text }: Props<Option>) {
  const { colors } = useTheme();
  // `renderItem` is made anew at each render, which is what lets a changed `selected` reach the
  // rows of the `FlatList`. Of three options the places are 0, 1 and -1, so the group is round
  // only at its ends.
  return (
    <FlatList
      data={options}
      keyExtractor={({ id }) => id}
      ListHeaderComponent={
        text ? (
          <QueltText FootnoteRegular color={colors.figure_secondary} style={styles.text}>
            {text}
          </QueltText>
        ) : null
      }
      renderItem={({ item, index }) => (
        <ConversationBaseButton
          role="radio"
          aria-checked={item.value === selected}
          index={placeAmong(index, options.length)}
          onPress={() => onSelect(item)}
          rightContent={item.value === selected && <AppIconComponent name={icons.check} size={16} />}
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
 * `paddingVertical: 0` undoes the base row's 16, leaving the height to `minHeight`.
 */
const styles = StyleSheet.create({
  list: { gap: 1, paddingHorizontal: SPACING_16, paddingBottom: SPACING_24 },
  text: { ...CENTRED, paddingHorizontal: SPACING_24, paddingBottom: SPACING_16 },
  row: { paddingHorizontal: SPACING_16, minHeight: 52, paddingVertical: 0 },
});
