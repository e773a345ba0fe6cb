import { memo, type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { tabStop, useGroupKeys } from '@/platform/focus/group-keys';
import { COLUMN, useScreenFrame } from '@/platform/screen/screen-size';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { IconButton } from '@/ui/components/icons/IconButton';
import { icons } from '@/ui/components/icons/icons';
import { GLYPHS, type GlyphName, QueltText, SPACING_8, SPACING_16, useTheme } from '@/ui/design';
import { emojis } from './emojis';

type Row = { key: string; section: string; title?: string; emojis?: string[]; top: number };

const PER_ROW = 9;
const CELL = 44;
const TITLE = 34;
/** So much is drawn above and below what is seen, and so far the list moves before it draws more. */
const AHEAD = 400;
const STEP = 200;
/** The categories at the bottom cover so much. */
const BAR = 60;
/** For so long after a press on a category the list's own movement doesn't choose another one. */
const MOVING_MS = 600;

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

function rowsOf(section: string, all: string[]): Omit<Row, 'top'>[] {
  const rows: Omit<Row, 'top'>[] = [{ key: section, section, title: section.replaceAll('_', ' ').toUpperCase() }];
  for (let at = 0; at < all.length; at += PER_ROW) rows.push({ key: `${section}-${at}`, section, emojis: all.slice(at, at + PER_ROW) });
  return rows;
}
const catalogue = Object.entries(emojis).flatMap(([section, all]) => rowsOf(section, all.split(' ')));
const categories = Object.keys(emojis);

const heightOf = ({ title }: Pick<Row, 'title'>) => (title ? TITLE : CELL);

/** Each row's place is known, so that the list stands with the first frame and jumps anywhere at once. */
function placed(rows: Omit<Row, 'top'>[]) {
  let height = 0;
  const all = rows.map((row) => {
    const top = height;
    height += heightOf(row);
    return { ...row, top };
  });
  return { rows: all, height };
}

export type PanelPlace = { tab: string; category?: string };

type Props = {
  place: RefObject<PanelPlace>;
  recent: string[];
  onSelectEmoji: (emoji: string) => void;
  onDeleteCharacter: () => void;
  /** A very low panel has room for nothing but emojis. */
  isLow?: boolean;
};

/** All emojis by category, with those that were sent last in front. */
export function EmojiList({ place, recent, onSelectEmoji, onDeleteCharacter, isLow = false }: Props) {
  const { colors } = useTheme();
  const width = (Math.min(useScreenFrame().width, COLUMN.maxWidth) - SPACING_16) / PER_ROW;
  const { rows, height } = useMemo(() => {
    const all = recent.length ? [...rowsOf('recent', recent), ...catalogue] : catalogue;
    return placed(isLow ? all.filter(({ title }) => !title) : all);
  }, [recent, isLow]);
  const sections = recent.length ? ['recent', ...categories] : categories;
  const [begin] = useState(() => rows.find(({ section }) => section === place.current.category));
  const [selected, setSelected] = useState(begin?.section ?? sections[0]);
  const [from, setFrom] = useState(begin?.top ?? 0);
  const [screen, setScreen] = useState(0);
  const list = useRef<ScrollView>(null);
  const grid = useRef<View>(null);
  const bar = useRef<View>(null);
  useGroupKeys(grid);
  useGroupKeys(bar);
  /** where the keyboard comes in: it goes on where it was, or at the category that was chosen since */
  const [chosenStop, setStop] = useState<Cell>();
  const movesUntil = useRef(0);

  const offset = useRef(begin?.top ?? 0);
  useLayoutEffect(() => list.current?.scrollTo({ y: offset.current, animated: false }), []);
  // What was just sent takes its place above, and must not push aside what the finger is about to press.
  const lastHeight = useRef(height);
  useLayoutEffect(() => {
    const grown = height - lastHeight.current;
    lastHeight.current = height;
    if (grown && offset.current > 0) list.current?.scrollTo({ y: offset.current + grown, animated: false });
  }, [height]);
  useEffect(() => {
    place.current.category = selected;
  }, [place, selected]);

  const look = (y: number) => {
    offset.current = y;
    setFrom(Math.round(y / STEP) * STEP);
    const first = rows.find((row) => row.top + heightOf(row) / 2 >= y);
    if (first && Date.now() > movesUntil.current) setSelected(first.section);
  };
  const open = (section: string) => {
    movesUntil.current = Date.now() + MOVING_MS;
    setSelected(section);
    setStop({ row: `${section}-0`, column: 0 });
    // Animated, the scroll would draw every category on its way.
    list.current?.scrollTo({ y: rows.find((row) => row.section === section)?.top, animated: false });
  };
  // The row with the focus stays mounted, or the focus would be lost.
  const drawn = rows.filter(({ key, top }) => key === chosenStop?.row || (top > from - AHEAD && top < from + screen + AHEAD));
  const stop = chosenStop ?? { row: drawn.find((row) => row.emojis && row.top >= from)?.key, column: 0 };

  return (
    <View style={styles.panel}>
      <ScrollView
        ref={list}
        onScroll={({ nativeEvent }) => look(nativeEvent.contentOffset.y)}
        scrollEventThrottle={32}
        onLayout={({ nativeEvent }) => setScreen(nativeEvent.layout.height)}
        keyboardShouldPersistTaps="always"
        nestedScrollEnabled
        style={styles.list}
      >
        <View ref={grid} style={{ height: height + (isLow ? 0 : BAR) }}>
          {drawn.map((row) => (
            <EmojiRow
              key={row.key}
              row={row}
              width={width}
              stop={row.key === stop.row ? stop.column : undefined}
              onFocus={setStop}
              onSelect={onSelectEmoji}
            />
          ))}
        </View>
      </ScrollView>
      <View
        ref={bar}
        style={[styles.bar, isLow && styles.away, { backgroundColor: colors.fill_secondary, borderTopColor: colors.border_secondary }]}
      >
        {sections.map((section) => (
          <IconButton
            key={section}
            aria-label={section.replaceAll('_', ' ')}
            aria-pressed={section === selected}
            tabIndex={tabStop(section === selected)}
            onFocus={() => section !== selected && open(section)}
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

type Cell = { row: string; column: number };
type RowProps = { row: Row; width: number; stop: number | undefined; onFocus: (place: Cell) => void; onSelect: (emoji: string) => void };

const EmojiRow = memo(function EmojiRow({ row, width, stop, onFocus, onSelect }: RowProps) {
  const { colors } = useTheme();
  if (row.title)
    return (
      <QueltText role="heading" Caption1Emphasized color={colors.figure_secondary} style={[styles.title, { top: row.top }]}>
        {row.title}
      </QueltText>
    );
  return (
    <View style={[styles.row, { top: row.top }]}>
      {row.emojis?.map((emoji, column) => (
        <Pressable
          key={emoji}
          role="button"
          aria-label={emoji}
          tabIndex={tabStop(column === stop)}
          onFocus={() => onFocus({ row: row.key, column })}
          onPress={() => onSelect(emoji)}
          style={[styles.cell, { width }]}
        >
          <Text allowFontScaling={false} style={[styles.emoji, { color: colors.figure_gray }]}>
            {emoji}
          </Text>
        </Pressable>
      ))}
    </View>
  );
});

const styles = StyleSheet.create({
  panel: { flex: 1 },
  // The browser scrolls a focused emoji into view: not under the bar of categories.
  list: { scrollPaddingBottom: BAR } as ViewStyle,
  title: { position: 'absolute', left: SPACING_16, paddingTop: 12 },
  row: { position: 'absolute', left: SPACING_8, flexDirection: 'row' },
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
  away: { display: 'none' },
  category: { width: 30, height: 30 },
});
