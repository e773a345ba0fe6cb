import { ActivityIndicator, type ColorValue, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { QueltText, SPACING_8, SPACING_16, type ThemeColorTokens, useTheme } from '@/ui/design';

type Look = { fill?: ColorValue; border?: ColorValue; label: ColorValue };

/** How a button stands beside others. Only one of them is the main one. */
const looks = {
  main: ({ primary_blue, primary_white }: ThemeColorTokens): Look => ({ fill: primary_blue, label: primary_white }),
  /** the main one of somebody who isn't signed in yet */
  ink: ({ figure_gray, fill_primary }: ThemeColorTokens): Look => ({ fill: figure_gray, label: fill_primary }),
  second: ({ fills_primary, labels_primary }: ThemeColorTokens): Look => ({ fill: fills_primary, label: labels_primary }),
  outlined: ({ figure_gray }: ThemeColorTokens): Look => ({ border: figure_gray, label: figure_gray }),
  plain: ({ text_secondary }: ThemeColorTokens): Look => ({ label: text_secondary }),
  stop: ({ soft_red, primary_white }: ThemeColorTokens): Look => ({ fill: soft_red, label: primary_white }),
};

type Props = {
  title: string;
  onPress: () => void;
  look?: keyof typeof looks;
  disabled?: boolean;
  /** turns in place of the title */
  busy?: boolean;
  testID?: string;
  style?: StyleProp<ViewStyle>;
};

/** The large button of screens and sheets, as wide as there is room. */
export function ActionButton({ title, onPress, look = 'main', disabled = false, busy = false, testID, style }: Props) {
  const { colors } = useTheme();
  const { fill, border, label } = looks[look](colors);
  return (
    <Touchable
      role="button"
      aria-label={title}
      aria-busy={busy}
      testID={testID}
      disabled={disabled}
      activeOpacity={0.7}
      onPress={onPress}
      style={[
        styles.button,
        { backgroundColor: fill ?? 'transparent', borderColor: border ?? 'transparent' },
        disabled && !busy && styles.off,
        style,
      ]}
    >
      {busy ? (
        <ActivityIndicator aria-label="Loading" color={label} />
      ) : (
        <QueltText BodyEmphasized color={label} style={styles.title}>
          {title}
        </QueltText>
      )}
    </Touchable>
  );
}

const styles = StyleSheet.create({
  button: {
    minHeight: 50,
    paddingVertical: SPACING_8,
    paddingHorizontal: SPACING_16,
    borderRadius: 12,
    borderWidth: 1,
    // The ring of the focus may have the button's own colour.
    outlineOffset: 3,
    alignItems: 'center',
    justifyContent: 'center',
  },
  off: { opacity: 0.6 },
  title: { textAlign: 'center' },
});
