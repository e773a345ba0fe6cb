/*
 * Lays out one pressable row from a flat set of optional props: an icon or a round picture, the
 * texts, then a detail, a glyph and a switch at the right end. It keeps no state of its own: the
 * chosen and toggled states come in as props, and presses and toggles go out through the
 * callbacks. Theme colours stand in for text colours that the caller leaves out. The whole props
 * object is passed on to `RowPicture`, which takes what it needs from it.
 */
import { type ColorValue, Image, type ImageSourcePropType, type StyleProp, View, type ViewStyle } from 'react-native';
import { Touchable } from '@/platform/screen/touchable';
import { useSeparator } from '../theme/separator';
import { useTheme } from '../theme/theme-context';
import { QueltText } from '../typography/QueltText';
import { SPACING_12, SPACING_16 } from '../typography/spacing';
import { type SwitchSize, SwitchView } from './SwitchView';

type Props = {
  title?: string;
  titleColor?: ColorValue;
  /**
   * An empty string counts as no subtitle. The check goes through `Boolean` because a bare `''`
   * would end up as a child of a `View`, where React Native accepts no text.
   */
  subtitle?: string;
  subtitleColor?: ColorValue;
  /**
   * Raises the least height from 52 to 60. It is only a minimum: a title and a subtitle of two
   * lines each can make the row taller.
   */
  tallList?: boolean;
  /**
   * Wins over `showImage`: with both set, only the icon is drawn.
   */
  isLeftIcon?: boolean;
  /** a character of `GLYPHS` */
  leftIconName?: string;
  leftIconColor?: ColorValue;
  /** a circular picture at the left, where there is no left icon */
  showImage?: boolean;
  imageSource?: ImageSourcePropType;
  imageContainerStyle?: StyleProp<ViewStyle>;
  /**
   * Stands in the circle only where `imageSource` is missing.
   */
  initial?: string;
  initialColor?: ColorValue;
  /**
   * Decides alone whether the detail is rendered. A `detail` without this flag stays hidden.
   */
  showDetail?: boolean;
  detail?: string;
  detailColor?: ColorValue;
  isRightIcon?: boolean;
  rightIconName?: string;
  righticonColor?: ColorValue;
  /** makes the row one of several choices, of which this one is taken or not */
  isChosen?: boolean;
  /**
   * The title becomes the accessible name of the switch, so a row with a switch needs a title.
   */
  showToggle?: boolean;
  toggleValue?: boolean;
  onToggleChange?: (value: boolean) => void;
  switchSize?: SwitchSize;
  trackColorTrue?: ColorValue;
  trackColorFalse?: ColorValue;
  thumbColor?: ColorValue;
  /**
   * Without it the row can't take the focus and has no role.
   */
  handlePressListCard?: () => void;
  containerStyle?: StyleProp<ViewStyle>;
  /**
   * Styles the part to the right of the icon or picture, including its bottom line, while
   * `containerStyle` styles the whole row. Both come last in their arrays and so override the
   * defaults.
   */
  wrapperStyle?: StyleProp<ViewStyle>;
};

/** One row of a settings list. */
export default function ListCard(props: Props) {
  const { colors } = useTheme();
  const { title, subtitle, isLeftIcon, showImage, showToggle, handlePressListCard } = props;
  // Set on the outer row and on the inner box. The outer row centres its children, so without a
  // minimum of its own the inner box would shrink to its text and pull the bottom line up with it.
  const minHeight = props.tallList ? 60 : 52;
  // Drawn as the bottom border of the inner box, so it starts where the texts start: at 16 + 32 +
  // 12 = 60 after an icon, at 16 + 40 + 12 = 68 after a picture. A row with neither gets a border
  // of width 0.
  const line = useSeparator();
  return (
    <Touchable
      activeOpacity={0.7}
      onPress={() => handlePressListCard?.()}
      // Interactive elements must not be nested: in a row with a switch only the switch has a role.
      role={handlePressListCard && !showToggle ? (props.isChosen === undefined ? 'button' : 'radio') : undefined}
      aria-checked={props.isChosen}
      focusable={Boolean(handlePressListCard)}
      style={[{ flexDirection: 'row', alignItems: 'center', gap: SPACING_12, paddingLeft: SPACING_16, minHeight }, props.containerStyle]}
    >
      {isLeftIcon ? (
        <View style={{ width: 32, alignItems: 'center', justifyContent: 'center' }} aria-hidden>
          <QueltText BodyEmphasized color={props.leftIconColor || colors.labels_primary}>
            {props.leftIconName}
          </QueltText>
        </View>
      ) : (
        showImage && <RowPicture {...props} />
      )}
      <View
        style={[
          {
            flex: 1,
            flexDirection: 'row',
            alignItems: 'center',
            justifyContent: 'space-between',
            minHeight,
            borderBottomWidth: isLeftIcon || showImage ? line.width : 0,
            borderBottomColor: line.color,
          },
          props.wrapperStyle,
        ]}
      >
        <View style={{ flexGrow: 1, flexShrink: 1, maxWidth: '88%', justifyContent: 'center', paddingVertical: 4 }}>
          <QueltText BodyRegular numberOfLines={2} color={props.titleColor || colors.labels_primary}>
            {title}
          </QueltText>
          {Boolean(subtitle) && (
            <QueltText SubheadRegular numberOfLines={2} color={props.subtitleColor || colors.labels_secondary}>
              {subtitle}
            </QueltText>
          )}
        </View>
        <View style={{ flexDirection: 'row', alignItems: 'center', gap: SPACING_16, paddingHorizontal: SPACING_16, maxWidth: '60%' }}>
          {props.showDetail && (
            <QueltText BodyRegular numberOfLines={1} color={props.detailColor || colors.labels_secondary} style={{ flexShrink: 1 }}>
              {props.detail}
            </QueltText>
          )}
          {props.isRightIcon && (
            <QueltText BodyEmphasized color={props.righticonColor || colors.labels_tertiary} aria-hidden>
              {props.rightIconName}
            </QueltText>
          )}
          {showToggle && (
            <SwitchView
              aria-label={title}
              toggleValue={props.toggleValue}
              switchSize={props.switchSize}
              onToggleChange={props.onToggleChange}
              trackColorTrue={props.trackColorTrue}
              trackColorFalse={props.trackColorFalse}
              thumbColor={props.thumbColor || colors.white}
            />
          )}
        </View>
      </View>
    </Touchable>
  );
}

/**
 * The radius of 20 is half the side of 40, which makes the box a circle, and `overflow` cuts the
 * picture to it. A caller that changes the size through `imageContainerStyle` must change the
 * radius too. With neither picture nor initial the circle stays, so the texts keep their place.
 */
function RowPicture({ imageSource, imageContainerStyle, initial = '', initialColor }: Props) {
  const { colors } = useTheme();
  return (
    <View
      style={[
        { width: 40, height: 40, borderRadius: 20, overflow: 'hidden', alignItems: 'center', justifyContent: 'center' },
        imageContainerStyle,
      ]}
      aria-hidden
    >
      {imageSource ? (
        <Image source={imageSource} style={{ width: '100%', height: '100%' }} />
      ) : (
        <QueltText HeadlineRegular color={initialColor || colors.labels_primary}>
          {initial}
        </QueltText>
      )}
    </View>
  );
}
