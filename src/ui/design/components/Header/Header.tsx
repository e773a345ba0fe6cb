/*
 * Builds a screen header from parts that the caller composes inside a frame. The frame puts the
 * theme's colours into a context, and the left, right, title, search and row parts read it, which
 * makes them throw when they are used outside of the frame. The left and right parts draw their
 * defaults from props unless children are given, and leave the drawing itself to the shared
 * pieces. Those read the theme directly and need no frame.
 */
import { type ReactNode, useMemo } from 'react';
import { type ColorValue, type ImageSourcePropType, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { GLYPHS } from '../../icons/glyphs';
import { useTheme } from '../../theme/theme-context';
import { QueltText } from '../../typography/QueltText';
import { SPACING_16 } from '../../typography/spacing';
import { HeaderContext, useHeaderContext } from './header-context';
import {
  BackControl,
  type ContactProps,
  HeaderContact,
  HeaderPrompt,
  HeaderTextButton,
  LargeTitle,
  LeadingButton,
  SearchBlock,
} from './header-pieces';

export { useHeaderContext };

/**
 * `statusBarValue` is the height to leave free at the top. It is padding, so the header's
 * background also fills that strip.
 */
type FrameProps = { children?: ReactNode; statusBarValue?: number; style?: StyleProp<ViewStyle>; showPrompt?: string };

function HeaderFrame({ children, statusBarValue = 0, style, showPrompt }: FrameProps) {
  const { colors } = useTheme();
  // Without the memo each render of the frame would make a new object, and every part that reads
  // the context would render again with it.
  const value = useMemo(() => ({ colors }), [colors]);
  return (
    <HeaderContext value={value}>
      <View style={[{ width: '100%', backgroundColor: colors.background_primary, paddingTop: statusBarValue }, style]}>
        <HeaderPrompt text={showPrompt} />
        {children}
      </View>
    </HeaderContext>
  );
}

export function HeaderRow({ children, rowStyle }: { children?: ReactNode; rowStyle?: StyleProp<ViewStyle> }) {
  // Called for its check alone: it throws when there is no header around the row.
  useHeaderContext();
  return (
    <View style={[{ flexDirection: 'row', alignItems: 'center', paddingHorizontal: SPACING_16, paddingVertical: 11 }, rowStyle]}>
      {children}
    </View>
  );
}

type LeftProps = ContactProps & {
  /**
   * Takes the place of all the defaults below. Null and undefined bring the defaults back, whereas
   * `false` counts as given and leaves the side empty.
   */
  children?: ReactNode;
  /**
   * Shows the chevron. The back control also appears without it when there is a label or
   * `onBackPress`.
   */
  backIcon?: boolean;
  backIconColor?: ColorValue;
  label?: string;
  labelColor?: ColorValue;
  onBackPress?: () => void;
  /**
   * Shows the round picture button; the three `leading` props after it have no effect without this
   * one.
   */
  showLeading?: boolean;
  leadingSource?: ImageSourcePropType;
  leadingContainerStyle?: StyleProp<ViewStyle>;
  onLeadingPress?: () => void;
  /**
   * Shows the contact with its picture and two lines of text, filled from the `ContactProps`.
   */
  isContact?: boolean;
};

/**
 * Left and right both take `flex: 1`, so they share the row equally and whatever stands between
 * them stays in the middle.
 */
export function HeaderLeft({ children, ...props }: LeftProps) {
  const { colors } = useHeaderContext();
  // The other props are read from `props` in place, as the contact gets the whole object at once.
  const { backIcon, backIconColor, label, labelColor, onBackPress } = props;
  return (
    <View style={{ flex: 1, alignItems: 'flex-start' }}>
      {children ?? (
        <>
          {props.showLeading && (
            <LeadingButton source={props.leadingSource} style={props.leadingContainerStyle} onPress={props.onLeadingPress} />
          )}
          <BackControl
            icon={
              backIcon && (
                <QueltText BodyEmphasized color={backIconColor ?? colors.labels_primary}>
                  {GLYPHS['chevron-left-strong'].char}
                </QueltText>
              )
            }
            label={label}
            labelColor={labelColor}
            onPress={onBackPress}
          />
          {props.isContact && <HeaderContact {...props} badgeColor="white" />}
        </>
      )}
    </View>
  );
}

/** A layer over its whole parent that lets touches through beside its children. */
export const HeaderCenter = ({ children }: { children?: ReactNode }) => <View style={styles.center}>{children}</View>;

/**
 * `inset: 0` stretches the centre layer over its parent, so the title is centred on the whole row
 * however wide the sides are.
 */
const styles = StyleSheet.create({
  // react-native-web supports "box-none" only in styles from StyleSheet.create.
  center: { position: 'absolute', inset: 0, alignItems: 'center', justifyContent: 'center', pointerEvents: 'box-none' },
});

type RightProps = {
  /**
   * As on the left side, children that aren't null or undefined replace both the icons and the
   * button.
   */
  children?: ReactNode;
  /** `name` is the text that the button shows, a character of `GLYPHS` as a rule; `label` is what a screen reader says. */
  icons?: { name: string; label?: string; onPress?: () => void }[];
  /**
   * Switches the text button on; a title alone doesn't show it. Together with icons it stands
   * below them, as the outer view is a column.
   */
  isButton?: boolean;
  buttonTitle?: string;
  buttonTextColor?: ColorValue;
  buttonStyle?: StyleProp<ViewStyle>;
  onButtonPress?: () => void;
};

/**
 * An icon's `name` is its key as well, so two icons in one list must not share it. Presses are
 * passed on without the touch event.
 */
export function HeaderRight({ children, icons, isButton, buttonTitle, buttonTextColor, buttonStyle, onButtonPress }: RightProps) {
  const { colors } = useHeaderContext();
  return (
    <View style={{ flex: 1, alignItems: 'flex-end', justifyContent: 'flex-end' }}>
      {children ?? (
        <>
          {icons && (
            <View style={{ flexDirection: 'row', alignItems: 'center', gap: SPACING_16 }}>
              {icons.map(({ name, label, onPress }) => (
                <Touchable key={name} aria-label={label} activeOpacity={0.8} hitSlop={12} onPress={() => onPress?.()}>
                  <QueltText BodyEmphasized color={colors.labels_primary}>
                    {name}
                  </QueltText>
                </Touchable>
              ))}
            </View>
          )}
          {isButton && <HeaderTextButton title={buttonTitle} color={buttonTextColor} style={buttonStyle} onPress={onButtonPress} />}
        </>
      )}
    </View>
  );
}

export function HeaderTitle({ title }: { title?: string }) {
  // Only checks that there is a header around; the title itself takes nothing from the context.
  useHeaderContext();
  return <LargeTitle title={title} />;
}

/** Its colours stay the same in the dark scheme. */
export function HeaderSearch({ placeholder, onChangeText }: { placeholder?: string; onChangeText?: (text: string) => void }) {
  // Supplies the icon colour alone; the field's background and text have fixed values.
  const { colors } = useHeaderContext();
  return (
    <SearchBlock placeholder={placeholder} onChangeText={onChangeText} backgroundColor="#f0f0f0" color="#333" iconColor={colors.black} />
  );
}

/** The screen header: a frame, and the parts that callers compose inside it. */
export const Header = Object.assign(HeaderFrame, {
  Row: HeaderRow,
  Left: HeaderLeft,
  Center: HeaderCenter,
  Right: HeaderRight,
  Title: HeaderTitle,
  Search: HeaderSearch,
});
