/*
 * Frames a page with a title row that stays in place above a scrolling column, and groups rows
 * into bordered cards. The page itself adds the safe area's top inset plus 8, because the title
 * row brings no margin. Whatever is put into the frame is set 32 apart by the body's `gap`.
 */
import { Children, isValidElement, type ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { COLUMN } from '@/platform/screen/screen-size';
import { MivraTitleRow } from '@/ui/components/headers/MivraTitle';
import { useGoBack } from '@/ui/components/headers/use-go-back';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { IconButton } from '@/ui/components/icons/IconButton';
import { icons } from '@/ui/components/icons/icons';
import { BorderedListCard } from '@/ui/components/rows/BorderedListCard';
import { useAppTheme } from '@/ui/design/theme/app-theme';
import { MivraText } from '@/ui/design/typography/MivraText';

/** A screen about the own person that a link opens: a title row and cards that scroll. */
export function ProfilePageFrame({ title, children }: { title: string; children: ReactNode }) {
  const { colors } = useAppTheme();
  const { top } = useSafeAreaInsets();
  const goBack = useGoBack();
  // The empty view on the right is as large as the back button, which keeps the title in the
  // middle.
  return (
    <View style={[styles.page, { paddingTop: top + 8, backgroundColor: colors.fill_primary }]}>
      <MivraTitleRow
        title={title}
        headerStyle={styles.header}
        leftContent={
          <IconButton aria-label="Back" onPress={goBack} style={styles.end}>
            <AppIconComponent name={icons.leftArrow} size={24} fill={colors.figure_gray} />
          </IconButton>
        }
        rightContent={<View style={styles.end} />}
      />
      <ScrollView showsVerticalScrollIndicator={false} contentContainerStyle={styles.body}>
        {children}
      </ScrollView>
    </View>
  );
}

/** A caption over a card of rows. */
export function ProfileCard({ caption, children }: { caption?: string; children: ReactNode }) {
  const { colors } = useAppTheme();
  // `Children.toArray` drops `null` and `false`, so a row left out by a condition leaves no empty
  // line or border behind. It also keys elements by their place among all children: in `{a && <A
  // />}<B />` the second row has the same key whether the first is shown or not. A fragment counts
  // as one row, with no borders inside it.
  return (
    <View style={{ gap: 8 }}>
      {caption && (
        <MivraText Body role="heading" color={colors.figure_secondary} style={styles.inset}>
          {caption}
        </MivraText>
      )}
      <BorderedListCard>
        {Children.toArray(children).map((row, at) => (
          // A row that comes in between must not make the others anew: the keyboard would lose its place.
          <View
            key={isValidElement(row) ? row.key : at}
            style={at > 0 && { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border_secondary }}
          >
            {row}
          </View>
        ))}
      </BorderedListCard>
    </View>
  );
}

/**
 * The 24 wide arrow in its 44 wide button has 10 on each side; with the header's 6 it starts 16
 * from the edge, in line with the body's padding.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  // The arrow stands where other headers have theirs.
  header: { paddingHorizontal: 6 },
  inset: { paddingHorizontal: 16 },
  end: { width: 44, height: 44 },
  body: { ...COLUMN, padding: 16, gap: 32 },
});
