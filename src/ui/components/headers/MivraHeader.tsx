/*
 * Lays out one header row whose contents are switched on by flags. The start area takes the free
 * width and holds the back arrow, the logos, the title and the tabs; the close mark, the menu mark
 * and the icon list follow it. The flags are independent, so several blocks can show at once, but
 * a non-empty `screenType` replaces the ordinary title. The arrow and the close mark leave the
 * screen through the same `useGoBack` function, and only the arrow's action can be replaced.
 */
import { type ComponentProps, memo } from 'react';
import { type ColorValue, Platform, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useScreenFrame } from '@/platform/screen/screen-size';
import { Touchable } from '@/platform/screen/touchable';
import { SPACING_4, SPACING_8, SPACING_12, SPACING_16, SPACING_24, SPACING_32, SPACING_44 } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';
import { AppIconComponent, type AppIconName } from '../icons/AppIconComponent';
import { iconPaths, marks } from '../icons/drawings';
import { icons } from '../icons/icons';
import { Logo } from './Logo';
import { useGoBack } from './use-go-back';

export type HeaderIcon = { name: AppIconName; size?: number; fill?: ColorValue; onPress?: () => void };

type Props = {
  title?: string;
  headerStyle?: StyleProp<ViewStyle>;
  backIcon?: boolean;
  /** Without it the back arrow leaves the screen. */
  onBackPress?: () => void;
  /** "Article" shows a title that can't be pressed, any other type none. */
  screenType?: string;
  /**
   * Only raises the back arrow; it neither shows the arrow nor hides the title.
   */
  screenTypeWithBackIcon?: boolean;
  /**
   * Also only raises the arrow, by less, and has no effect beside `screenType` or
   * `screenTypeWithBackIcon`.
   */
  isDropDown?: boolean;
  /**
   * Props for the title's `MivraText`, not a style. They replace the default type style and colour
   * as a whole, so a caller who gives one has to give the other too.
   */
  titleStyle?: ComponentProps<typeof MivraText>;
  /**
   * Makes the title pressable. Not used when `screenType` is set.
   */
  handleTitleClick?: () => void;
  headerLogo?: boolean;
  communityLogo?: boolean;
  /**
   * Shows the labels "Post" and "Places", each 0.2036 of the frame's width: about 79 at a width of
   * 390.
   */
  isCommunityTab?: boolean;
  showCrossButton?: boolean;
  showMenu?: boolean;
  handlePressMenu?: () => void;
  /**
   * Applies to the menu mark as well as to the close mark.
   */
  crossButtonStyle?: StyleProp<ViewStyle>;
  /**
   * The names serve as React keys, so no icon may occur twice. An empty list still draws the
   * padded container; leave the prop out to have none.
   */
  iconsList?: HeaderIcon[];
  iconContainerStyle?: StyleProp<ViewStyle>;
  iosPaddingTop?: boolean;
};

/**
 * `memo` compares the props shallowly: a parent that builds `iconsList`, a style or a handler anew
 * on each render makes the header render again too.
 */
export const MivraHeader = memo(function MivraHeader({
  title,
  headerStyle,
  backIcon = true,
  onBackPress,
  screenType,
  screenTypeWithBackIcon = false,
  isDropDown = false,
  titleStyle,
  handleTitleClick,
  headerLogo = false,
  communityLogo = false,
  isCommunityTab = false,
  showCrossButton = false,
  showMenu = false,
  handlePressMenu,
  crossButtonStyle,
  iconsList,
  iconContainerStyle,
  iosPaddingTop = false,
}: Props) {
  const { colors: appColors } = useAppTheme();
  const { top } = useSafeAreaInsets();
  const { width } = useScreenFrame();
  const goBack = useGoBack();
  // How far the arrow is moved up. The cases don't add up: an "Article" with `isDropDown` gets
  // 2.8, not 3.8. As a transform it leaves the layout of the row as it is.
  const raise = screenType || screenTypeWithBackIcon ? 2.8 : isDropDown ? 1 : 0;
  // On iOS the inset is left out unless `iosPaddingTop` asks for it, so a caller there who doesn't
  // set it has to keep the header clear of the status bar by other means.
  const clearsStatusBar = Platform.OS !== 'ios' || iosPaddingTop;

  // `numberOfLines` and `style` come after the spread, so whatever `titleStyle` says, the title
  // keeps to one line and a `style` inside it is dropped.
  const titleText = (
    <MivraText
      role="heading"
      {...(titleStyle ?? { Headline_medium: true, color: appColors.figure_gray })}
      numberOfLines={1}
      style={undefined}
    >
      {title}
    </MivraText>
  );

  // The margin and the width come after `headerStyle`, so a `marginTop` or `width` given there has
  // no effect.
  return (
    <View style={[styles.row, headerStyle, { marginTop: clearsStatusBar ? top : 0, width }]}>
      <View style={styles.start}>
        {backIcon && (
          <Touchable aria-label="Back" hitSlop={20} onPress={onBackPress ?? goBack} style={{ transform: [{ translateY: -raise }] }}>
            <AppIconComponent name={icons.leftArrow} size={24} />
          </Touchable>
        )}
        {headerLogo && <Logo />}
        {communityLogo && <Drawing path={marks.community} width={32} height={32} color={appColors.figure_gray} />}
        {screenType === 'Article' && titleText}
        {!screenType &&
          (handleTitleClick ? (
            <Touchable activeOpacity={0.8} onPress={handleTitleClick} style={styles.title}>
              {titleText}
            </Touchable>
          ) : (
            <View style={styles.title}>{title ? titleText : null}</View>
          ))}
        {isCommunityTab && (
          <View style={[styles.tabs, { backgroundColor: appColors.bg_tertiary }]}>
            <View style={[styles.tab, { width: width * 0.2036 }]}>
              <MivraText style={styles.tabLabel}>Post</MivraText>
            </View>
            <View style={[styles.tab, { width: width * 0.2036 }]}>
              <MivraText color={appColors.text_disabled} style={styles.tabLabel}>
                Places
              </MivraText>
            </View>
          </View>
        )}
      </View>
      {showCrossButton && (
        <Touchable aria-label="Close" hitSlop={25} onPress={goBack} style={[styles.mark, crossButtonStyle]}>
          <Drawing path={marks.close} width={24} height={24} color={appColors.text_primary} />
        </Touchable>
      )}
      {showMenu && (
        <Touchable aria-label="Menu" hitSlop={25} onPress={handlePressMenu} style={[styles.mark, crossButtonStyle]}>
          <Drawing path={iconPaths.menu} width={24} height={24} color={appColors.text_primary} />
        </Touchable>
      )}
      {iconsList && (
        <View style={[styles.icons, iconContainerStyle]}>
          {iconsList.map(({ name, size = 18, fill, onPress }) => (
            <Touchable
              key={name}
              aria-label={name}
              activeOpacity={0.8}
              hitSlop={{ left: 12, right: 20, top: 20, bottom: 20 }}
              onPress={() => onPress?.()}
            >
              <AppIconComponent name={name} size={size} fill={fill} />
            </Touchable>
          ))}
        </View>
      )}
    </View>
  );
});

const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    minHeight: SPACING_44,
    paddingHorizontal: SPACING_16,
  },
  start: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: SPACING_4 },
  title: { flex: 1 },
  tabs: { flexDirection: 'row', borderRadius: 26, paddingHorizontal: SPACING_8, gap: SPACING_4 },
  tab: { padding: SPACING_8, alignItems: 'center' },
  tabLabel: { lineHeight: SPACING_24 },
  mark: { paddingVertical: SPACING_8 },
  icons: {
    flexDirection: 'row',
    paddingHorizontal: SPACING_12,
    paddingVertical: SPACING_8,
    borderRadius: SPACING_32,
    gap: SPACING_16,
  },
});
