/*
 * Wraps a `TextInput` in a padded box with an optional label above it and a button that is mounted
 * only during focus. The text itself belongs to the caller, through `value` and `onChangeText`;
 * the one state kept here is whether the field has the focus. The events of the input set that
 * state, and the state decides whether the button exists.
 */
import { useState } from 'react';
import { type StyleProp, TextInput, type TextInputProps, type TextStyle, View, type ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { useTheme } from '../theme/theme-context';
import { useFontConfig } from '../typography/font-config';
import { QueltText } from '../typography/QueltText';

/**
 * What isn't taken out by name below travels to the `TextInput` in `field`. `onFocus` and `onBlur`
 * are left out of the list on purpose of type: the field needs both itself to follow the focus.
 */
type Props = Pick<
  TextInputProps,
  | 'value'
  | 'onChangeText'
  | 'placeholder'
  | 'autoFocus'
  | 'editable'
  | 'multiline'
  | 'maxLength'
  | 'keyboardType'
  | 'autoCapitalize'
  | 'secureTextEntry'
> & {
  /**
   * Also the accessible name of the input. Without a label, or with an empty one, the placeholder
   * takes over that part.
   */
  label?: string;
  /** a character of `GLYPHS` */
  rightIconName?: string;
  /**
   * All that a press on the button does. Nothing here changes the text, so the caller has to set a
   * new `value`.
   */
  handleIconPress?: () => void;
  /** changes nothing */
  showIcon?: boolean;
  /**
   * Draws a line of width 1 and squares the corners on its side. With `bottomSeparator` alone the
   * upper corners keep their radius of 16 and the lower ones get 0.
   */
  topSeparator?: boolean;
  bottomSeparator?: boolean;
  containerStyle?: StyleProp<ViewStyle>;
  /**
   * Comes after the defaults. A larger `fontSize` given here usually needs its own `lineHeight`,
   * as the default stays at 22.
   */
  inputStyle?: StyleProp<TextStyle>;
};

/** A settings field. While it has the focus, a button stands at its right end. */
export function QueltTextInput({
  label,
  placeholder = '',
  rightIconName,
  handleIconPress,
  autoFocus = true,
  showIcon: _,
  topSeparator = false,
  bottomSeparator = false,
  containerStyle,
  inputStyle,
  ...field
}: Props) {
  const { colors } = useTheme();
  const fonts = useFontConfig();
  // Starts as false even though `autoFocus` is on by default: the button appears when the input
  // reports its focus. A press on the button must leave the focus in the field, since a blur would
  // unmount the button before the press is finished.
  const [isFocused, setFocused] = useState(false);
  return (
    <View
      style={[
        {
          flexDirection: 'row',
          alignItems: 'center',
          justifyContent: 'space-between',
          width: '100%',
          minHeight: 54,
          paddingHorizontal: 16,
          paddingVertical: 7,
          // No round corners where a separator joins two fields.
          borderTopLeftRadius: topSeparator ? 0 : 16,
          borderTopRightRadius: topSeparator ? 0 : 16,
          borderBottomLeftRadius: bottomSeparator ? 0 : 16,
          borderBottomRightRadius: bottomSeparator ? 0 : 16,
          borderTopWidth: topSeparator ? 1 : 0,
          borderBottomWidth: bottomSeparator ? 1 : 0,
          borderColor: colors.separator_non_opaque,
          backgroundColor: colors.background_grouped_secondary,
        },
        containerStyle,
      ]}
    >
      <View style={{ flex: 1, marginRight: 8 }}>
        {Boolean(label) && (
          <QueltText FootnoteRegular numberOfLines={1} color={colors.labels_secondary}>
            {label}
          </QueltText>
        )}
        <TextInput
          {...field}
          aria-label={label || placeholder}
          placeholder={placeholder}
          placeholderTextColor={colors.labels_tertiary}
          selectionColor={colors.labels_primary}
          autoFocus={autoFocus}
          onFocus={() => setFocused(true)}
          onBlur={() => setFocused(false)}
          style={[
            {
              padding: 0,
              outlineStyle: 'solid',
              outlineWidth: 0,
              color: colors.labels_primary,
              fontFamily: fonts.regular,
              fontWeight: '400',
              fontSize: 17,
              lineHeight: 22,
              letterSpacing: -0.1,
              textAlignVertical: 'top',
            },
            inputStyle,
          ]}
        />
      </View>
      {isFocused && (
        <Touchable
          keepsFocus
          aria-label="Clear"
          // Not in the Tab order: it is only there while the field has the focus, so no key could reach it.
          focusable={false}
          hitSlop={10}
          onPress={() => handleIconPress?.()}
          style={{ minWidth: 24, height: 24, alignItems: 'center', justifyContent: 'center' }}
        >
          <QueltText BodyEmphasized color={colors.labels_secondary}>
            {rightIconName}
          </QueltText>
        </Touchable>
      )}
    </View>
  );
}
