/*
 * Shows a title, with an optional line of info below it, between content on the left and on the
 * right. The middle block takes the width that the sides leave over, so the title is in the middle
 * of the row only when both sides are equally wide. `MivraTitle` hands its props on to
 * `MivraTitleRow` and adds a top margin of 40 on Android and 0 elsewhere. That margin comes after
 * `headerStyle`, so a `marginTop` given there counts only in `MivraTitleRow`.
 */
import type { ReactNode } from 'react';
import { Platform, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { SPACING_12, useTheme } from '@/ui/design';
import { MivraText } from '@/ui/design/typography/MivraText';

type Props = {
  title?: string;
  info?: string;
  leftContent?: ReactNode;
  rightContent?: ReactNode;
  headerStyle?: StyleProp<ViewStyle>;
  /** The smaller title. */
  isMedia?: boolean;
};

/** A title row without a margin of its own. @public */
export function MivraTitleRow({ title, info, leftContent, rightContent, headerStyle, isMedia = false }: Props) {
  const { colors } = useTheme();
  return (
    <View style={[styles.row, headerStyle]}>
      <View>{leftContent}</View>
      <View style={styles.block}>
        <MivraText
          role="heading"
          Headline={isMedia}
          Title2_medium={!isMedia}
          color={colors.figure_gray}
          numberOfLines={1}
          ellipsizeMode="tail"
          style={styles.title}
        >
          {title}
        </MivraText>
        {info ? (
          <MivraText Subhead color={colors.figure_secondary}>
            {info}
          </MivraText>
        ) : null}
      </View>
      {rightContent}
    </View>
  );
}

/** A title row that clears Android's status bar. */
export const MivraTitle = ({ headerStyle, ...props }: Props) => (
  <MivraTitleRow {...props} headerStyle={[headerStyle, { marginTop: Platform.OS === 'android' ? 40 : 0 }]} />
);

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
  block: { flex: 1, marginHorizontal: SPACING_12, alignItems: 'center', justifyContent: 'center' },
  title: { maxWidth: '100%' },
});
