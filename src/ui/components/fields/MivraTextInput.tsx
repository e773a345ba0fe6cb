/*
 * Draws a text field with a floating label, buttons at its end and an error line below. The parent
 * owns the text and its validity; the field itself keeps whether it is focused, was ever left, and
 * shows its password. Focus and blur change that state first and then reach the caller's handlers.
 * From it follow the underline, the placeholder's colour, the label's animation and the moment the
 * error may appear. Keyboard events come from a shared listener, and a closing keyboard also takes
 * the focus away.
 */
import { type Ref, useEffect, useImperativeHandle, useRef, useState } from 'react';
import {
  type ColorValue,
  Pressable,
  type StyleProp,
  StyleSheet,
  TextInput,
  type TextInputProps,
  type TextStyle,
  View,
  type ViewStyle,
} from 'react-native';
import Animated, { useAnimatedStyle, useSharedValue, withDelay, withTiming } from '@/platform/motion/motion';
import { keyboard } from '@/platform/screen/keyboard';
import { SPACING_2, SPACING_4, SPACING_8, useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';
import { useFontDivisor } from '@/ui/design/typography/variants';
import { ErrorMessageText } from './ErrorMessageText';
import { FieldEnd, type FieldEndProps } from './FieldEnd';

/** Callers may hand these over, as to other fields. They change nothing here. */
type Unused = { labelStyle?: unknown; placeholderStyle?: unknown; hideLoader?: boolean; phone?: boolean; Lead?: boolean };

/**
 * `onChange` is replaced because here it gets the text, not an event. The two password props are
 * left out because the field keeps that state itself.
 */
type Props = Omit<TextInputProps, 'onChange'> &
  Omit<FieldEndProps, 'isPasswordShown' | 'onTogglePassword'> & {
    onChange: (text: string) => void;
    label?: string;
    placeholderColor?: ColorValue;
    hideLabel?: boolean;
    alwaysShowLabel?: boolean;
    /** The placeholder makes room for the label while the field has the focus. */
    isLabelAnimated?: boolean;
    showPlaceHolderOnFocus?: boolean;
    /**
     * Gives way to `autoCapitalize` where that is set, and to `password` in any case.
     */
    uppercase?: boolean;
    disable?: boolean;
    Body_1_sm?: boolean;
    inputStyle?: StyleProp<TextStyle>;
    containerStyle?: StyleProp<ViewStyle>;
    inputWrapperStyle?: StyleProp<ViewStyle>;
    /** The underline keeps its colour while the field has the focus. */
    isBorderBottom?: boolean;
    countryCode?: boolean;
    /**
     * False alone shows no error: the field must also have been left, or `isSubmitCalled` be set.
     */
    isValid?: boolean;
    /**
     * When it is missing or empty, the message is made from the label or the placeholder.
     */
    errorMessage?: string;
    errorStyle?: StyleProp<TextStyle>;
    isSubmitCalled?: boolean;
    resetFocus?: boolean;
    onKeyboardOpen?: (height: number) => void;
    onKeyboardClose?: () => void;
    inputRef?: Ref<TextInput>;
  } & Unused;

/** An underlined field whose label rises over the text while it is focused or filled. */
export function MivraTextInput({
  value,
  onChange,
  label,
  placeholder,
  placeholderColor,
  password = false,
  editPassword = false,
  CustomEditIcon,
  onPressEditPassword,
  showArrow = false,
  onSubmit,
  showLoader = false,
  hideLabel = false,
  alwaysShowLabel = false,
  isLabelAnimated = true,
  showPlaceHolderOnFocus = false,
  autoCapitalize,
  uppercase = false,
  disable = false,
  Body_1_sm = false,
  inputStyle,
  containerStyle,
  inputWrapperStyle,
  isBorderBottom = false,
  countryCode = false,
  isValid = true,
  errorMessage,
  errorStyle,
  isSubmitCalled = false,
  resetFocus = false,
  onFocus,
  onBlur,
  onKeyboardOpen,
  onKeyboardClose,
  pointerEvents = 'auto',
  inputRef,
  ...given
}: Props) {
  // These are taken out by name so that they don't reach the `TextInput` with the rest.
  const { labelStyle, placeholderStyle, hideLoader, phone, Lead, ...others } = given;
  const { colors } = useTheme();
  const divisor = useFontDivisor();
  const field = useRef<TextInput>(null);
  // The caller gets the same input that the field focuses and blurs through its own ref.
  useImperativeHandle(inputRef, () => field.current as TextInput);

  const [isFocused, setFocused] = useState(false);
  const [isTouched, setTouched] = useState(isSubmitCalled);
  const [isPasswordShown, setPasswordShown] = useState(false);
  // Sets state while rendering, so that the error appears together with the submit. The check of
  // `isTouched` keeps this from looping. Nothing sets it back, so the error may still show after
  // `isSubmitCalled` turns false.
  if (isSubmitCalled && !isTouched) setTouched(true);

  // Runs when the flag changes: to reset the look a second time, it has to go through false first.
  // It changes the focused look and leaves the input's real focus alone.
  useEffect(() => {
    if (resetFocus) setFocused(false);
  }, [resetFocus]);

  // The listeners below are registered once, on mount. Through this ref they still call the
  // handlers of the latest render, without being registered again for each new function.
  const keyboardListeners = useRef({ onKeyboardOpen, onKeyboardClose });
  keyboardListeners.current = { onKeyboardOpen, onKeyboardClose };
  useEffect(() => {
    const stops = [
      keyboard.onShow((height) => keyboardListeners.current.onKeyboardOpen?.(height)),
      keyboard.onHide(() => {
        // A keyboard can be closed while its input keeps the focus. The blur brings the two in
        // line, and it marks the field as touched, so an error may appear now.
        field.current?.blur();
        keyboardListeners.current.onKeyboardClose?.();
      }),
    ];
    // Each registration returned the function that ends it. Without these calls the handlers would
    // outlive the field.
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  // The country code always darkens with the focus. The box does so unless `isBorderBottom` is
  // set, when only the code beside it changes.
  const underline = (darkens: boolean) => ({ borderColor: isFocused && darkens ? colors.figure_gray : colors.border_secondary });
  // The placeholder turns transparent instead of being removed, so the input keeps its attribute.
  const hidesPlaceholder = isFocused && isLabelAnimated && !showPlaceHolderOnFocus;
  // An empty label falls back to the placeholder here, for the accessible name and the error:
  // "Email" gives "Email is required!". The floating label falls back only when the label is
  // undefined, so an empty one stays empty.
  const name = label || placeholder;

  // The position of `others` among the input's props matters: a caller can replace what stands
  // before it, such as `spellCheck`, but not what follows, such as the ref, the masking or the
  // focus handlers. With `editPassword` alone there is no toggle, so the text stays masked.
  return (
    <View>
      <View style={styles.columns}>
        {countryCode && (
          <View style={[styles.countryCode, underline(true)]}>
            <MivraText Body color={colors.figure_tertiary} style={{ marginBottom: SPACING_8 }}>
              Code
            </MivraText>
            <MivraText Body>+91</MivraText>
          </View>
        )}
        <Pressable
          accessible={false}
          tabIndex={-1}
          pointerEvents={pointerEvents}
          onPress={() => field.current?.focus()}
          style={[styles.box, underline(!isBorderBottom), containerStyle]}
        >
          {!hideLabel && (
            <FloatingLabel
              text={label ?? placeholder}
              isFocused={isFocused}
              isFilled={alwaysShowLabel || value !== ''}
              isStill={alwaysShowLabel}
            />
          )}
          <View pointerEvents={pointerEvents} style={[styles.row, inputWrapperStyle]}>
            <TextInput
              aria-label={name}
              placeholder={placeholder}
              editable={!disable}
              spellCheck={false}
              textContentType="none"
              autoComplete="off"
              selectTextOnFocus={false}
              selectionColor={colors.figure_gray}
              pointerEvents={pointerEvents}
              {...others}
              ref={field}
              defaultValue={value}
              onChangeText={onChange}
              autoCorrect={false}
              autoCapitalize={password ? 'none' : (autoCapitalize ?? (uppercase ? 'characters' : undefined))}
              secureTextEntry={(password || editPassword) && !isPasswordShown}
              placeholderTextColor={hidesPlaceholder ? 'transparent' : (placeholderColor ?? colors.figure_tertiary)}
              onFocus={(event) => {
                setFocused(true);
                // The handler was taken out of the props by name, so it runs only because it is
                // called here.
                onFocus?.(event);
              }}
              onBlur={(event) => {
                setFocused(false);
                // From the first blur on, an invalid field shows its error, also while it is being
                // edited again, until `isValid` is true.
                setTouched(true);
                onBlur?.(event);
              }}
              style={[
                styles.field,
                { color: colors.figure_gray },
                Body_1_sm && { fontFamily: 'QueltText-Regular', fontSize: 16 / divisor },
                inputStyle,
              ]}
            />
            <FieldEnd
              password={password}
              isPasswordShown={isPasswordShown}
              onTogglePassword={() => setPasswordShown((isShown) => !isShown)}
              editPassword={editPassword}
              CustomEditIcon={CustomEditIcon}
              onPressEditPassword={onPressEditPassword}
              showArrow={showArrow}
              onSubmit={onSubmit}
              showLoader={showLoader}
            />
          </View>
        </Pressable>
      </View>
      {isTouched && !isValid && (
        <View style={styles.error}>
          <ErrorMessageText message={errorMessage || `${name} is required!`} color={colors.soft_red} style={errorStyle} />
        </View>
      )}
    </View>
  );
}

type LabelProps = { text?: string; isFocused: boolean; isFilled: boolean; isStill: boolean };

/**
 * Hidden from screen readers, since the input already carries the name. The label keeps its place
 * in the layout while transparent, so the text below doesn't jump when it appears.
 */
function FloatingLabel({ text, isFocused, isFilled, isStill }: LabelProps) {
  const { colors } = useTheme();
  // A label that always shows starts in its final state, so the effect below has nothing visible
  // to animate.
  const opacity = useSharedValue(isStill ? 1 : 0);
  const offset = useSharedValue(isStill ? 0 : 10);

  useEffect(() => {
    if (!isFocused && !isFilled) {
      // The label vanishes almost at once, and its slide down to 20 goes on unseen. The next time
      // it shows, it rises from there, or from wherever the slide has got to.
      opacity.set(withTiming(0, { duration: 10 }));
      offset.set(withTiming(20, { duration: 400 }));
      return;
    }
    // In an empty field the label follows the change to the focused look, which takes 100 ms.
    const wait = isFilled ? 0 : 100;
    // An empty field that gets the focus waits 100 ms and then fades for 400, so its label is
    // complete after 500 ms. Both values share the wait and so move together.
    opacity.set(withDelay(wait, withTiming(1, { duration: 400 })));
    offset.set(withDelay(wait, withTiming(0, { duration: 400 })));
  }, [isFocused, isFilled, opacity, offset]);

  const rise = useAnimatedStyle(() => ({ opacity: opacity.get(), transform: [{ translateY: offset.get() }] }), [opacity, offset]);
  return (
    <Animated.View aria-hidden style={[styles.label, rise]}>
      <MivraText Body color={colors.figure_gray} numberOfLines={1}>
        {text}
      </MivraText>
    </Animated.View>
  );
}

/**
 * `label` lets taps through to the box, which focuses the input. The `minWidth` of 0 lets the
 * input shrink in a narrow row, so that long text doesn't push the buttons out.
 */
const styles = StyleSheet.create({
  columns: { flexDirection: 'row' },
  countryCode: { paddingHorizontal: SPACING_8, alignItems: 'center', gap: SPACING_4, borderBottomWidth: 1, marginBottom: SPACING_8 },
  box: {
    flex: 1,
    borderBottomWidth: 1,
    paddingVertical: SPACING_2,
    paddingHorizontal: SPACING_4,
    gap: SPACING_4,
    marginBottom: SPACING_8,
  },
  label: { pointerEvents: 'none' },
  row: { flexDirection: 'row', alignItems: 'center', paddingVertical: SPACING_4 },
  // The underline shows the focus.
  field: { flex: 1, minWidth: 0, outlineStyle: 'solid', outlineWidth: 0 },
  error: { paddingHorizontal: SPACING_4, marginBottom: SPACING_8 },
});
