/*
 * Lays out one pressable row: content at the left, the children in the middle taking the spare
 * width, then a value and content at the right. `placeAmong` turns a position in a list into the
 * `index` that the row expects, and from that the row decides which corners are round and whether
 * a separator may show.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Touchable, type TouchableProps } from '@/platform/screen/touchable';
import { Separator } from '@/ui/design/components/Separator';

type Props = TouchableProps & {
  leftContent?: ReactNode;
  value?: ReactNode;
  rightContent?: ReactNode;
  /** The row's place in its group: 0 the first, -1 the last, nothing for a row alone. */
  index?: number | null;
  /**
   * Has no effect on the last row (`index` -1), which has nothing below it to be parted from.
   */
  showSeparator?: boolean;
};

const CURVE = 16;

/** The `index` of a row among others. */
export const placeAmong = (at: number, count: number) => (count === 1 ? undefined : at === count - 1 ? -1 : at);

/** A pressable row of a group, whose corners follow its place in the group. */
export function ConversationBaseButton({
  children,
  leftContent,
  value,
  rightContent,
  index,
  showSeparator = false,
  style,
  ...others
}: Props) {
  // Index 0 gives 16 above and 0 below, -1 the reverse, and 1 gives 0 at all four corners. Null or
  // undefined rounds all of them. The last row must come as -1, since its plain position would
  // leave the bottom square.
  const top = index == null || index === 0 ? CURVE : 0;
  const bottom = index == null || index === -1 ? CURVE : 0;
  // `others` comes after `activeOpacity`, so a caller can replace the 0.4. The caller's `style`
  // comes last and wins over the row's padding, gap and corners.
  return (
    <Touchable
      activeOpacity={0.4}
      {...others}
      style={[
        styles.row,
        { borderTopLeftRadius: top, borderTopRightRadius: top, borderBottomLeftRadius: bottom, borderBottomRightRadius: bottom },
        style,
      ]}
    >
      {leftContent && <View style={styles.middle}>{leftContent}</View>}
      <View style={styles.main}>{children}</View>
      {(value || rightContent) && (
        <View style={styles.end}>
          {value}
          {rightContent && <View style={styles.middle}>{rightContent}</View>}
        </View>
      )}
      {showSeparator && index !== -1 && <Separator width={1} style={styles.separator} />}
    </Touchable>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: 8, paddingVertical: 16 },
  middle: { justifyContent: 'center' },
  main: { flex: 1, justifyContent: 'center' },
  end: { flexDirection: 'row', alignItems: 'center', alignSelf: 'stretch', gap: 8 },
  separator: { position: 'absolute', right: 0, bottom: 0, width: '85%' },
});
