/*
 * Shows an open menu at the place placeMenu works out from the trigger's rectangle, the window and
 * the menu's own height. That height begins as an estimate; the size reported by the scrolled
 * content then corrects it, and the menu is placed again. The inner component is mounted only
 * while the menu is visible, so an opening starts with fresh state and plays the entrance anew,
 * while closing plays no exit. Presses outside, on an entry or on the way out end in onDismiss,
 * after which the owner has to set visible to false.
 */
import { Portal } from '@gorhom/portal';
import { Fragment, useEffect, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import Animated, { Easing, useAnimatedStyle, useSharedValue, withSpring, withTiming } from '@/platform/motion/motion';
import { Touchable } from '@/platform/screen/touchable';
import { useFontConfig, useTheme } from '@/ui/design';
import { Separator } from '@/ui/design/components/Separator';
import { runAction } from '../overlay/run-action';
import { useDialog } from '../overlay/use-dialog';
import { WayOut } from '../overlay/WayOut';
import { cornersOf } from '../rows/CircleCard';
import { type Placement, placeMenu, type Rect } from './menu-place';
import type { DropdownItem } from './use-dropdown-menu';

type Props = {
  visible: boolean;
  onDismiss: () => void;
  items: DropdownItem[];
  /**
   * In window coordinates. Nothing here measures the trigger, so the menu follows it only if the
   * owner passes a new rectangle.
   */
  triggerPosition: Rect;
  minWidth?: number;
  maxWidth?: number;
  placement?: Placement;
};

/**
 * Both the least height of a row and the base of the first height estimate, so the two stay in
 * step: three entries are first taken as 132 high.
 */
const LOWEST_ITEM = 44;

/** A short list of actions beside the element that opened it, above every screen. */
export const DropdownMenu = ({ visible, ...menu }: Props) =>
  visible ? (
    <Portal hostName="message-portal">
      <OpenMenu {...menu} />
    </Portal>
  ) : null;

function OpenMenu({ onDismiss, items, triggerPosition, minWidth = 150, maxWidth = 250, placement = 'auto' }: Omit<Props, 'visible'>) {
  const { colors } = useTheme();
  const { regular: fontFamily } = useFontConfig();
  const { width, height } = useWindowDimensions();
  const { top, bottom } = useSafeAreaInsets();
  const box = useDialog(true, onDismiss, 'menu');
  // Until it is measured, while nothing of it is seen yet.
  const [ownHeight, setOwnHeight] = useState(items.length * LOWEST_ITEM);
  const opacity = useSharedValue(0);
  const scale = useSharedValue(0.8);
  const offset = useSharedValue(-10);

  useEffect(() => {
    const spring = { damping: 15, stiffness: 200, mass: 1 };
    opacity.set(withTiming(1, { duration: 200, easing: Easing.out(Easing.cubic) }));
    scale.set(withSpring(1, spring));
    offset.set(withSpring(0, spring));
  }, [opacity, scale, offset]);
  // The shift comes after the scale and is scaled with it, so the menu starts 8 above its final
  // place, not 10.
  const unfold = useAnimatedStyle(
    () => ({ opacity: opacity.get(), transform: [{ scale: scale.get() }, { translateY: offset.get() }] }),
    [opacity, scale, offset],
  );

  const colorOf = ({ disabled, destructive }: DropdownItem) => {
    // Being disabled wins over being destructive, so a destructive entry that can't be pressed
    // isn't red.
    if (disabled) return colors.figure_secondary;
    return destructive ? colors.primary_red : colors.figure_gray;
  };
  // In a window 780 high with bars of 40 and 20, a trigger 40 high at y 590 leaves 102 below and
  // 522 above. Two entries, estimated at 88, open below it; five, at 220, open above. A corrected
  // height can therefore still change the side.
  const place = placeMenu(triggerPosition, { width, height, top, bottom }, ownHeight, minWidth, maxWidth, placement);

  return (
    <View style={styles.layer}>
      <Pressable accessible={false} tabIndex={-1} onPress={onDismiss} style={StyleSheet.absoluteFill} />
      <Animated.View
        ref={box}
        role="menu"
        accessibilityViewIsModal
        style={[styles.menu, { backgroundColor: colors.fill_primary, borderColor: colors.border_secondary }, place, unfold]}
      >
        <ScrollView bounces={false} showsVerticalScrollIndicator={false} onContentSizeChange={(_width, height) => setOwnHeight(height)}>
          {/* A press inside the menu that hits no enabled entry closes it too. */}
          <View onStartShouldSetResponder={() => true} onResponderRelease={onDismiss}>
            {items.map((item, index) => (
              <Fragment key={item.id ?? index}>
                {index > 0 && <Separator width={index % 2 === 1 ? 1 : 2} />}
                <Touchable
                  role="menuitem"
                  activeOpacity={0.7}
                  disabled={item.disabled}
                  onPress={() => {
                    runAction(item);
                    onDismiss();
                  }}
                  style={[styles.item, cornersOf(index, items.length, 11), item.disabled && styles.disabled]}
                >
                  {item.icon && <View style={styles.icon}>{item.icon}</View>}
                  <Text numberOfLines={2} style={[styles.label, { fontFamily, color: colorOf(item) }]}>
                    {item.label}
                  </Text>
                </Touchable>
              </Fragment>
            ))}
          </View>
        </ScrollView>
        <WayOut role="menuitem" onPress={onDismiss} />
      </Animated.View>
    </View>
  );
}

/**
 * The computed place supplies the sides, the width limits and maxHeight, beyond which the entries
 * scroll. A radius of 12 less the border of 1 gives an inner radius of 11, the number passed to
 * cornersOf.
 */
const styles = StyleSheet.create({
  layer: { position: 'absolute', inset: 0, zIndex: 9000 },
  menu: { position: 'absolute', borderRadius: 12, borderWidth: 1, overflow: 'hidden', boxShadow: '0 4px 12px rgba(0, 0, 0, 0.15)' },
  item: { flexDirection: 'row', alignItems: 'center', minHeight: LOWEST_ITEM, paddingHorizontal: 16, paddingVertical: 12 },
  disabled: { opacity: 0.5 },
  icon: { width: 20, height: 20, marginRight: 12, alignItems: 'center', justifyContent: 'center' },
  label: { flexGrow: 1, flexShrink: 1, fontSize: 16 },
});
