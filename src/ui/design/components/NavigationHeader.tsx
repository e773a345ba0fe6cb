/*
 * Builds a screen header from top to bottom: a prompt, a bar of three columns, a large title and a
 * search block, most of them present only when their props ask for it. The left column holds the
 * ways back and the contact, the middle one the title and subtitle, the right one icons and a text
 * button. The component holds no state; it hands values and callbacks on to the pieces and fills
 * in some theme colours.
 */
import { type ColorValue, type ImageSourcePropType, type StyleProp, View, type ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { IconComponent } from '../icons/IconComponent';
import { useTheme } from '../theme/theme-context';
import { QueltText } from '../typography/QueltText';
import { SPACING_16 } from '../typography/spacing';
import {
  BackControl,
  type ContactProps,
  HeaderContact,
  HeaderPrompt,
  HeaderTextButton,
  LargeTitle,
  LeadingButton,
  SearchBlock,
} from './Header/header-pieces';

/**
 * Includes the props of `HeaderContact`, which receives the whole object by spreading. The names
 * in `iconsList` must differ from one another, as each serves as the React key of its icon; it is
 * also what a screen reader says for it.
 */
type Props = ContactProps & {
  /**
   * Becomes the top padding, so that the content starts below the status bar. Null and undefined
   * both give 0.
   */
  statusBarvalue?: number | null;
  /**
   * Applied last, so it can replace the background and also the padding taken from
   * `statusBarvalue`.
   */
  headerStyle?: StyleProp<ViewStyle>;
  showPrompt?: string;
  /**
   * Independent of the back control and the contact. If several are shown, they stand below one
   * another in the left column.
   */
  showLeading?: boolean;
  leadingSource?: ImageSourcePropType;
  leadingContainerStyle?: StyleProp<ViewStyle>;
  handlePressLeading?: () => void;
  /**
   * Only decides about the icon. `BackControl` is rendered either way and then gets a false or
   * undefined `icon` beside its `label`.
   */
  backIcon?: boolean;
  backIconColor?: ColorValue;
  /**
   * Width and height fall back to 8 and 16, and matter only while `backIcon` is set.
   */
  backIconWidth?: number;
  backIconHeight?: number;
  label?: string;
  labelColor?: ColorValue;
  handleBack?: () => void;
  isHeaderContact?: boolean;
  title?: string;
  /**
   * Chooses one of two places: `center` puts the title into the middle column, `start` puts it
   * below the bar as a `LargeTitle`. An empty title is shown in neither.
   */
  titlePosition?: 'center' | 'start';
  /**
   * Reaches only the centred title; `LargeTitle` is given nothing but the text.
   */
  titleColor?: ColorValue;
  /**
   * Needs a non-empty `subtitle` as well. It doesn't depend on `titlePosition`, so the subtitle
   * stays in the middle column even when the title moves below the bar.
   */
  showCenterSubtitle?: boolean;
  subtitle?: string;
  /** kit icons by name */
  iconsList?: { name: string; size?: number; iconColor?: ColorValue; onPress?: () => void }[];
  isButton?: boolean;
  buttonTitle?: string;
  buttontextColor?: ColorValue;
  buttonStyle?: StyleProp<ViewStyle>;
  handlePressButton?: () => void;
  isSearch?: boolean;
  onChangeText?: (text: string) => void;
};

/** The whole screen header in one piece, for screens that need nothing of their own in it. */
export function NavigationHeader({ titlePosition = 'center', backIconWidth = 8, backIconHeight = 16, ...props }: Props) {
  const { colors } = useTheme();
  // The title stays centred because the three columns share the width equally, whatever they hold.
  // On a screen 390 wide, 390 - 2 * 16 = 358 is left, about 119 for each column, and a longer
  // title is cut to one line.
  const { title } = props;
  return (
    <View style={[{ width: '100%', backgroundColor: colors.background_primary, paddingTop: props.statusBarvalue ?? 0 }, props.headerStyle]}>
      <HeaderPrompt text={props.showPrompt} />
      <View style={{ flexDirection: 'row', alignItems: 'center', paddingHorizontal: SPACING_16, paddingVertical: 11 }}>
        <View style={{ flex: 1, alignItems: 'flex-start' }}>
          {props.showLeading && (
            <LeadingButton source={props.leadingSource} style={props.leadingContainerStyle} onPress={props.handlePressLeading} />
          )}
          <BackControl
            icon={props.backIcon && <IconComponent name="back" width={backIconWidth} height={backIconHeight} color={props.backIconColor} />}
            label={props.label}
            labelColor={props.labelColor}
            onPress={props.handleBack}
          />
          {props.isHeaderContact && <HeaderContact {...props} badgeColor={colors.background_tertiary} />}
        </View>
        <View style={{ flex: 1, alignItems: 'center', justifyContent: 'center' }}>
          {titlePosition === 'center' && Boolean(title) && (
            <QueltText BodyEmphasized role="heading" numberOfLines={1} color={props.titleColor ?? colors.labels_primary}>
              {title}
            </QueltText>
          )}
          {props.showCenterSubtitle && Boolean(props.subtitle) && (
            <QueltText FootnoteRegular numberOfLines={1} color={colors.labels_secondary}>
              {props.subtitle}
            </QueltText>
          )}
        </View>
        <View style={{ flex: 1, alignItems: 'flex-end', justifyContent: 'flex-end' }}>
          {props.iconsList && (
            <View style={{ flexDirection: 'row', alignItems: 'center', gap: SPACING_16 }}>
              {props.iconsList.map(({ name, size = 18, iconColor, onPress }) => (
                <Touchable key={name} aria-label={name} activeOpacity={0.8} hitSlop={12} onPress={() => onPress?.()}>
                  <IconComponent name={name} size={size} color={iconColor} />
                </Touchable>
              ))}
            </View>
          )}
          {props.isButton && (
            <HeaderTextButton
              title={props.buttonTitle}
              color={props.buttontextColor}
              style={props.buttonStyle}
              onPress={props.handlePressButton}
            />
          )}
        </View>
      </View>
      {titlePosition === 'start' && Boolean(title) && <LargeTitle title={title} />}
      {props.isSearch && (
        <SearchBlock onChangeText={props.onChangeText} backgroundColor={colors.fill_tertiary} color={colors.labels_primary} />
      )}
    </View>
  );
}
