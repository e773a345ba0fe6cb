/*
 * Draws a search field with an icon, a text input and a clear button that is there only while
 * there is text. The query belongs to the caller: typing and clearing are reported, and the new
 * text shows once it comes back as a prop. The box itself keeps only whether it has the focus, for
 * the colour of its border.
 */
import { useState } from 'react';
import { type StyleProp, StyleSheet, TextInput, type TextStyle, View, type ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { SPACING_8, SPACING_12, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { iconPaths, marks } from '../icons/drawings';

type Props = {
  /**
   * The input is held to this value, so a caller that ignores `onChangeText` sees no typing take
   * effect.
   */
  searchText?: string;
  onChangeText: (text: string) => void;
  /** The clear button: the caller empties its query. */
  onClose?: () => void;
  /** Enter */
  onSubmit?: () => void;
  autoFocus?: boolean;
  /**
   * Also names the input for screen readers, which hear "Search" without it.
   */
  placeholder?: string;
  containerStyle?: StyleProp<ViewStyle>;
  textInputStyle?: StyleProp<TextStyle>;
};

export function SearchBox({
  searchText = '',
  onChangeText,
  onClose,
  onSubmit,
  autoFocus = false,
  placeholder,
  containerStyle,
  textInputStyle,
}: Props) {
  const { colors } = useTheme();
  const [isFocused, setFocused] = useState(false);
  // Enter keeps the focus where there is an `onSubmit`, so the query can be refined at once.
  // Without one it only ends the focus, and with it closes the keyboard.
  return (
    <View
      style={[
        styles.row,
        { borderColor: colors.border_secondary },
        containerStyle,
        // After the caller's style, so that the focus shows with every look.
        isFocused && { borderColor: colors.figure_secondary },
      ]}
    >
      <Drawing path={iconPaths.search} width={20} height={20} color={colors.figure_secondary} />
      <TextInput
        aria-label={placeholder ?? 'Search'}
        value={searchText}
        onChangeText={onChangeText}
        placeholder={placeholder}
        placeholderTextColor={colors.figure_secondary}
        autoCorrect={false}
        autoFocus={autoFocus}
        onSubmitEditing={onSubmit}
        submitBehavior={onSubmit ? 'submit' : undefined}
        // `submitBehavior` for browsers
        blurOnSubmit={!onSubmit}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
        returnKeyType="search"
        style={[styles.field, { color: colors.figure_gray }, textInputStyle]}
      />
      {searchText !== '' && (
        <Touchable aria-label="Clear search" keepsFocus activeOpacity={0.8} hitSlop={12} onPress={() => onClose?.()}>
          <Drawing path={marks.clear} width={20} height={20} color={colors.figure_secondary} />
        </Touchable>
      )}
    </View>
  );
}

/**
 * The input stretches over the row's inner height, so a tap above or below the text still lands in
 * it. `minHeight` is a floor that a caller's style can replace, as can the radius; the focused
 * border colour can't be replaced.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: SPACING_8,
    minHeight: 44,
    paddingHorizontal: SPACING_12,
    borderWidth: 1,
    borderRadius: 12,
  },
  field: {
    flex: 1,
    minWidth: 0,
    alignSelf: 'stretch',
    fontFamily: 'Quelt-Regular',
    fontSize: 17,
    fontStyle: 'normal',
    paddingVertical: 0,
    textAlignVertical: 'center',
    // The row's border shows the focus.
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
});
