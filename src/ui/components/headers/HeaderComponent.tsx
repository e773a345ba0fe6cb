/*
 * Builds a screen header from a padded row and the parts that callers place in it as children. The
 * two sides share the row's width equally through `flex: 1`, while the centre lies over them as an
 * absolute layer, so its content stays in the middle whatever the sides hold. A caller's `style`
 * comes last in every style list here and wins over the defaults.
 */
import type { ReactNode } from 'react';
import { type ColorValue, type StyleProp, StyleSheet, type TextStyle, View, type ViewStyle } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Touchable } from '@/platform/screen/touchable';
import { useTheme } from '@/ui/design';
import { MivraText, type MivraTextProps } from '@/ui/design/typography/MivraText';
import { AppIconComponent, type AppIconName } from '../icons/AppIconComponent';
import { icons } from '../icons/icons';
import { useGoBack } from './use-go-back';

type AreaProps = { children?: ReactNode; style?: StyleProp<ViewStyle> };

/**
 * The safe area's inset is added to a fixed 12: an inset of 47 gives a top padding of 59. The
 * `minHeight` of 56 counts the padding too, so without an inset 12 and 8 are taken off and 36 are
 * left for the content.
 */
function Frame({ children, backgroundColor, elevated = false, style }: AreaProps & { backgroundColor?: ColorValue; elevated?: boolean }) {
  const { colors } = useTheme();
  const { top } = useSafeAreaInsets();
  return (
    <View
      style={[
        styles.frame,
        { paddingTop: top + 12, backgroundColor: backgroundColor || colors.fill_primary },
        elevated && styles.elevated,
        style,
      ]}
    >
      {children}
    </View>
  );
}

const Left = ({ children, style }: AreaProps) => <View style={[styles.side, { justifyContent: 'flex-start' }, style]}>{children}</View>;
const Right = ({ children, style }: AreaProps) => <View style={[styles.side, { justifyContent: 'flex-end' }, style]}>{children}</View>;

/** Covers the whole header to centre its content, but lets touches through to the buttons on both sides. */
function Center({ children, style }: AreaProps) {
  // An absolute child ignores its parent's padding, so the frame's `top + 12` and 8 are repeated
  // here. Change them together, or the centre no longer lines up with the sides.
  const { top } = useSafeAreaInsets();
  return <View style={[styles.center, { paddingTop: top + 12, paddingBottom: 8 }, style]}>{children}</View>;
}

type BackButtonProps = { onPress?: () => void; color?: ColorValue; size?: number; style?: StyleProp<ViewStyle> };

/**
 * A given `onPress` replaces going back, it isn't run in addition: a handler that should also
 * leave the screen has to do so itself.
 */
function BackButton({ onPress, color, size = 24, style }: BackButtonProps) {
  const { colors } = useTheme();
  const goBack = useGoBack();
  return (
    <Touchable aria-label="Back" hitSlop={10} onPress={onPress ?? goBack} style={[styles.button, style]}>
      <AppIconComponent name={icons.leftArrow} size={size} fill={color || colors.figure_gray} />
    </Touchable>
  );
}

type TextProps = MivraTextProps & { style?: StyleProp<TextStyle> };

/**
 * `Title2` stands after the spread, so callers can change the role or the number of lines but not
 * the type style. `flexShrink` lets a long title be cut short instead of pushing its neighbours
 * out of the row.
 */
function Title({ style, ...props }: TextProps) {
  const { colors } = useTheme();
  return <MivraText role="heading" numberOfLines={1} {...props} Title2 style={[{ color: colors.figure_gray, flexShrink: 1 }, style]} />;
}

function Subtitle({ style, ...props }: TextProps) {
  const { colors } = useTheme();
  return <MivraText numberOfLines={1} {...props} Callout style={[{ fontSize: 16, color: colors.figure_secondary }, style]} />;
}

/**
 * There is no default action for an icon, so `onPress` is required here, unlike in the back
 * button.
 */
type IconButtonProps = Omit<BackButtonProps, 'onPress'> & {
  icon: AppIconName;
  onPress: () => void;
  disabled?: boolean;
  'aria-label'?: string;
};

/**
 * Without an `aria-label` a screen reader gets the icon's name, so pass one wherever that name
 * says too little. The dimming of a disabled button comes before `style`, and an `opacity` given
 * there would hide it.
 */
function IconButton({ icon, onPress, size = 24, color, disabled = false, style, 'aria-label': label = icon }: IconButtonProps) {
  const { colors } = useTheme();
  return (
    <Touchable
      aria-label={label}
      activeOpacity={0.6}
      hitSlop={10}
      disabled={disabled}
      onPress={onPress}
      style={[styles.button, { opacity: disabled ? 0.5 : 1 }, style]}
    >
      <AppIconComponent name={icon} size={size} fill={color || colors.figure_gray} />
    </Touchable>
  );
}

/** A screen header that clears the status bar, with the parts that screens put into it. */
export const HeaderComponent = Object.assign(Frame, { Left, Center, Right, BackButton, Title, Subtitle, IconButton });

const styles = StyleSheet.create({
  frame: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    minHeight: 56,
    paddingHorizontal: 16,
    paddingBottom: 8,
  },
  elevated: { boxShadow: '0 4px 40px rgba(0, 0, 0, 0.04)' },
  side: { flex: 1, flexDirection: 'row', alignItems: 'center' },
  center: {
    position: 'absolute',
    inset: 0,
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'box-none',
  },
  button: { alignItems: 'center', justifyContent: 'center' },
});
