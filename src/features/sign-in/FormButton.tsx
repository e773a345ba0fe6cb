/*
 * Draws a button either filled or outlined, and swaps its title for a spinner while busy. The
 * caller holds all state; only the pressed look is decided here.
 */
import { ActivityIndicator, Pressable, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';

type Props = {
  title: string;
  onPress: () => void;
  outlined?: boolean;
  disabled?: boolean;
  /**
   * Changes the look and what is announced, but doesn't block presses. For that, `disabled` has to
   * be passed as well.
   */
  busy?: boolean;
  testID?: string;
  style?: StyleProp<ViewStyle>;
};

/** The large button at the foot of the sign-in screens. */
export function FormButton({ title, onPress, outlined, disabled, busy, testID, style }: Props) {
  const { colors } = useTheme();
  // The title and the spinner share this colour, so both stand out against a filled or a
  // transparent ground.
  const caption = outlined ? colors.figure_gray : colors.fill_primary;
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={title}
      accessibilityState={{ disabled, busy }}
      testID={testID}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        { borderColor: colors.figure_gray, backgroundColor: outlined ? 'transparent' : colors.figure_gray, opacity: pressed ? 0.7 : 1 },
        style,
      ]}
    >
      {busy ? (
        <ActivityIndicator color={caption} />
      ) : (
        <QueltText BodyEmphasized color={caption} style={styles.title}>
          {title}
        </QueltText>
      )}
    </Pressable>
  );
}

/**
 * The border is there in both looks, so they have the same size. The height is a minimum, which
 * lets a long title wrap.
 */
const styles = StyleSheet.create({
  button: {
    minHeight: 52,
    padding: SPACING_8,
    borderRadius: SPACING_16,
    borderWidth: 1,
    // The ring of the focus has the button's own colour.
    outlineOffset: 3,
    alignItems: 'center',
    justifyContent: 'center',
  },
  title: { textAlign: 'center' },
});
