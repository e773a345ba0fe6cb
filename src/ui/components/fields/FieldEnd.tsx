/*
 * Draws the controls at the right end of a text field. A loader replaces them all; otherwise the
 * submit arrow, the password toggle and the edit button each appear by their own props and may
 * stand together. Whether the password is shown is kept by the parent, which passes the flag down
 * and gets the taps back. The arrow slides in when it mounts, and the loader turns until it
 * unmounts.
 */
import { useEffect } from 'react';
import { StyleSheet } from 'react-native';
import Animated, {
  cancelAnimation,
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withSpring,
  withTiming,
} from '@/platform/motion/motion';
import { Touchable } from '@/platform/screen/touchable';
import { SPACING_2, SPACING_12, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { AppIconComponent, type AppIconName } from '../icons/AppIconComponent';
import { iconPaths, marks } from '../icons/drawings';

export type FieldEndProps = {
  /** Hidden entry with a button that shows it. */
  password?: boolean;
  /**
   * Chooses the toggle's drawing and label here; the parent masks the text by the same flag, so
   * the two agree.
   */
  isPasswordShown: boolean;
  onTogglePassword: () => void;
  /** Hidden entry with a button that leads to its change. */
  editPassword?: boolean;
  /**
   * Brings up the edit button even without `editPassword`, and replaces its usual drawing.
   */
  CustomEditIcon?: AppIconName;
  onPressEditPassword?: () => void;
  showArrow?: boolean;
  onSubmit?: () => void;
  /** Takes the place of every button. */
  showLoader?: boolean;
};

/** What stands at the right end of a field: its buttons, or that it is busy. */
export function FieldEnd(props: FieldEndProps) {
  const { password, isPasswordShown, onTogglePassword, editPassword, CustomEditIcon, onPressEditPassword, showArrow, onSubmit } = props;
  const { colors } = useTheme();
  // Comes after the theme hook, so that switching the loader on and off leaves the order of hooks
  // unchanged.
  if (props.showLoader) return <Turning />;
  return (
    <>
      {showArrow && (
        <Touchable aria-label="Submit" keepsFocus activeOpacity={0.6} hitSlop={10} onPress={onSubmit} style={styles.arrow}>
          <Arriving>
            <Drawing path={marks.submit} width={24} height={24} color={colors.figure_gray} />
          </Arriving>
        </Touchable>
      )}
      {password && (
        <Touchable
          aria-label={isPasswordShown ? 'Hide password' : 'Show password'}
          keepsFocus
          activeOpacity={0.6}
          hitSlop={10}
          onPress={onTogglePassword}
          style={styles.button}
        >
          <Drawing path={isPasswordShown ? marks.eye : marks.eyeSlash} width={24} height={24} color={colors.figure_gray} />
        </Touchable>
      )}
      {(editPassword || CustomEditIcon) && (
        <Touchable aria-label="Edit" activeOpacity={0.6} hitSlop={10} onPress={onPressEditPassword} style={styles.button}>
          {CustomEditIcon ? (
            <AppIconComponent name={CustomEditIcon} />
          ) : (
            <Drawing path={iconPaths.editModal} width={24} height={24} color={colors.figure_gray} />
          )}
        </Touchable>
      )}
    </>
  );
}

/**
 * Plays once for each mount: an arrow that is taken away and shown again slides in anew.
 */
function Arriving({ children }: { children: React.ReactNode }) {
  const offset = useSharedValue(0);
  useEffect(() => {
    // With a mass of 0.6 and a stiffness of 100, a damping of about 15.5 would stop any overshoot.
    // At 10 the arrow swings a little past its end and settles back.
    offset.set(withSpring(10, { damping: 10, stiffness: 100, mass: 0.6 }));
  }, [offset]);
  // One value drives both styles: at 1 the arrow is already opaque, and the rest of the way to 10
  // only moves it.
  const arrival = useAnimatedStyle(() => ({ opacity: offset.get(), transform: [{ translateX: offset.get() }] }), [offset]);
  return <Animated.View style={arrival}>{children}</Animated.View>;
}

function Turning() {
  const { colors } = useTheme();
  const angle = useSharedValue(0);
  useEffect(() => {
    // A full circle at even speed ends at the angle it began with, so one turn of 2 s runs into
    // the next without a jump.
    angle.set(withRepeat(withTiming(360, { duration: 2000, easing: Easing.linear }), 200));
    // Ends the repetition with the loader, which may go at any angle.
    return () => cancelAnimation(angle);
  }, [angle]);
  const turn = useAnimatedStyle(() => ({ transform: [{ rotate: `${angle.get()}deg` }] }), [angle]);
  return (
    <Animated.View role="progressbar" aria-label="Loading" style={[styles.button, turn]}>
      <Drawing path={marks.spinner} width={20} height={20} color={colors.figure_gray} />
    </Animated.View>
  );
}

/**
 * The arrow's wider margin leaves it room to slide, as a transform moves the drawing but not the
 * space laid out for it.
 */
const styles = StyleSheet.create({
  button: { marginRight: SPACING_2 },
  // The arrow slides 10 to the right as it arrives.
  arrow: { marginRight: SPACING_12 },
});
