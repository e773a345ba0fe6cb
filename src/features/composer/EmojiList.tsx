/*
 * Shows emojis as a long recycled list with a bar of categories under it. Titles and emojis are
 * flattened into rows, each of which knows its section. That link works both ways: scrolling marks
 * the category of the first visible row, and a press on a category jumps to its first row. A short
 * time lock keeps the jump from being answered by the scrolling it causes.
 */
import { FlashList, type FlashListRef, type ViewToken } from '@shopify/flash-list';
import { memo, useMemo, useRef, useState } from 'react';
import { Pressable, StyleSheet, Text, useWindowDimensions, View } from 'react-native';
import { AppIconComponent } from '@/ui/components/AppIconComponent';
import { IconButton } from '@/ui/components/IconButton';
import { icons } from '@/ui/components/icons';
import { GLYPHS, type GlyphName, QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';
import { emojis } from './emojis';

/**
 * Either a title row or a row of emojis, never both; a title decides how the row is drawn.
 */
type Row = { key: string; section: string; title?: string; emojis?: string[] };

const PER_ROW = 9;
const CELL = 44;
/** For so long after a press on a category the list's own movement doesn't choose another one. */
const MOVING_MS = 600;

/**
 * Keyed by section name; a section without an entry here gets the 'emoji' glyph in the bar.
 */
const glyphs: Record<string, GlyphName> = {
  recent: 'clock',
  smileys_emotion: 'emoji',
  people_body: 'person',
  animals_nature: 'location',
  food_drink: 'cart',
  travel_places: 'location',
  activities: 'trophy',
  objects: 'lightbulb',
  symbols: 'heart-2',
  flags: 'flag',
};

/**
 * The title row comes first, then rows of nine: 20 emojis in flags give the keys flags, flags-0,
 * flags-9 and flags-18, the last with two emojis. The section in each key keeps an emoji row of
 * one category apart from those of another.
 */
function rowsOf(section: string, all: string[]): Row[] {
  const rows: Row[] = [{ key: section, section, title: section.replaceAll('_', ' ').toUpperCase() }];
  for (let at = 0; at < all.length; at += PER_ROW) rows.push({ key: `${section}-${at}`, section, emojis: all.slice(at, at + PER_ROW) });
  return rows;
}
/**
 * Built once when the module loads, so its row objects stay the same through all renders.
 */
const catalogue = Object.entries(emojis).flatMap(([section, all]) => rowsOf(section, all.split(' ')));
const categories = Object.keys(emojis);

type Props = { recent: string[]; onSelectEmoji: (emoji: string) => void; onDeleteCharacter: () => void };

/** All emojis by category, with those that were sent last in front. */
export function EmojiList({ recent, onSelectEmoji, onDeleteCharacter }: Props) {
  const { colors } = useTheme();
  // Nine cells have to fit beside the padding, but none grows beyond CELL. With 16 for the
  // padding, a window 390 wide gives 374 / 9, about 41.6; a wide window stays at 44.
  const width = Math.min(CELL, (Math.min(useWindowDimensions().width, 760) - SPACING_16) / PER_ROW);
  const rows = useMemo(() => (recent.length ? [...rowsOf('recent', recent), ...catalogue] : catalogue), [recent]);
  // Has to match rows: 'recent' gets a button only when it has rows, so open finds a row for each
  // button.
  const sections = recent.length ? ['recent', ...categories] : categories;
  const [selected, setSelected] = useState('recent');
  const list = useRef<FlashListRef<Row>>(null);
  const movesUntil = useRef(0);
  // Kept in state so that the list gets the same function on every render, as lists of this kind
  // expect of this handler. It uses only a ref and a setter, so it doesn't go stale.
  const [follow] = useState(() => ({ viewableItems }: { viewableItems: ViewToken<Row>[] }) => {
    const first = viewableItems[0]?.item;
    // Without the time check, rows reported during a jump could move the mark off the category
    // just pressed. After a press at 10,000 reports are ignored up to and including 10,600.
    if (first && Date.now() > movesUntil.current) setSelected(first.section);
  });

  const open = (section: string) => {
    movesUntil.current = Date.now() + MOVING_MS;
    setSelected(section);
    // The first row of a section is its title, so the jump lands on the heading.
    const index = rows.findIndex((row) => row.section === section);
    // A long way would be drawn emoji by emoji.
    list.current?.scrollToIndex({ index, animated: false })?.catch(() => {});
  };

  // Titles and emoji rows have separate item types, so the list reuses a row's views only for a
  // row of the same kind.
  return (
    <View style={styles.panel}>
      <FlashList
        ref={list}
        data={rows}
        keyExtractor={({ key }) => key}
        getItemType={({ title }) => (title ? 'title' : 'emojis')}
        renderItem={({ item }) => <EmojiRow row={item} width={width} onSelect={onSelectEmoji} />}
        onViewableItemsChanged={follow}
        viewabilityConfig={VIEWABLE}
        keyboardShouldPersistTaps="always"
        contentContainerStyle={styles.content}
      />
      <View style={[styles.bar, { backgroundColor: colors.fill_secondary, borderTopColor: colors.border_secondary }]}>
        {sections.map((section) => (
          <IconButton
            key={section}
            aria-label={section.replaceAll('_', ' ')}
            aria-pressed={section === selected}
            onPress={() => open(section)}
            style={[styles.category, section === selected && { backgroundColor: colors.fills_primary }]}
          >
            <QueltText SubheadRegular color={section === selected ? colors.labels_primary : colors.figure_secondary}>
              {GLYPHS[glyphs[section] ?? 'emoji'].char}
            </QueltText>
          </IconButton>
        ))}
        <IconButton aria-label="Delete" hitSlop={10} onPress={onDeleteCharacter} style={styles.category}>
          <AppIconComponent name={icons.delete} size={18} color={colors.figure_secondary} />
        </IconButton>
      </View>
    </View>
  );
}

/**
 * Outside the component, so the list gets the same object each time. A row counts once half of it
 * has been visible for 150 ms, which passes over rows that only fly by.
 */
const VIEWABLE = { itemVisiblePercentThreshold: 50, minimumViewTime: 150 };

type RowProps = { row: Row; width: number; onSelect: (emoji: string) => void };

/**
 * Marking another category renders the whole list component again; memo spares the rows that, as
 * long as the parent passes the same onSelect.
 */
const EmojiRow = memo(function EmojiRow({ row, width, onSelect }: RowProps) {
  const { colors } = useTheme();
  if (row.title)
    return (
      <QueltText role="heading" Caption1Emphasized color={colors.figure_secondary} style={styles.title}>
        {row.title}
      </QueltText>
    );
  return (
    <View style={styles.row}>
      {row.emojis?.map((emoji) => (
        <Pressable key={emoji} role="button" aria-label={emoji} onPress={() => onSelect(emoji)} style={[styles.cell, { width }]}>
          <Text allowFontScaling={false} style={styles.emoji}>
            {emoji}
          </Text>
        </Pressable>
      ))}
    </View>
  );
});

/**
 * The bar lies over the list, not below it. It is 30 + 2 * 6 = 42 high plus its border, so the 60
 * under the content lets the last row scroll clear of it.
 */
const styles = StyleSheet.create({
  panel: { flex: 1 },
  content: { paddingHorizontal: SPACING_8, paddingBottom: 60 },
  title: { paddingHorizontal: SPACING_8, paddingTop: 12, paddingBottom: 4 },
  row: { flexDirection: 'row' },
  cell: { height: CELL, alignItems: 'center', justifyContent: 'center' },
  emoji: { fontSize: 28, lineHeight: 36 },
  bar: {
    position: 'absolute',
    left: 0,
    right: 0,
    bottom: 0,
    flexDirection: 'row',
    justifyContent: 'space-around',
    paddingVertical: 6,
    paddingHorizontal: SPACING_8,
    borderTopWidth: StyleSheet.hairlineWidth,
  },
  category: { width: 30, height: 30 },
});
