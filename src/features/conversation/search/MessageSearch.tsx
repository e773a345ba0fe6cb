import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Touchable } from '@/platform/screen/touchable';
import { SearchBox } from '@/ui/components/fields/SearchBox';
import { GLYPHS, QueltText, SPACING_12, SPACING_16, SPACING_24, useTheme } from '@/ui/design';
import type { useMessageSearch } from './use-message-search';

type Search = ReturnType<typeof useMessageSearch>;

/** Takes the header's place while somebody searches. */
export function SearchHeader({ handleSearch, closeSearch, nextSearchResult }: Search) {
  const { colors } = useTheme();
  const { top } = useSafeAreaInsets();
  const [text, setText] = useState('');
  const change = (typed: string) => {
    setText(typed);
    handleSearch(typed);
  };
  return (
    <View
      style={[styles.header, { paddingTop: top + 8, backgroundColor: colors.fill_primary, borderBottomColor: colors.border_secondary }]}
    >
      <SearchBox
        autoFocus
        placeholder="Search messages..."
        searchText={text}
        onChangeText={change}
        onClose={() => change('')}
        onSubmit={nextSearchResult}
        containerStyle={[styles.box, { backgroundColor: colors.fill_secondary, borderColor: colors.fill_secondary }]}
      />
      <Touchable hitSlop={12} onPress={closeSearch}>
        <QueltText BodyRegular color={colors.primary_accent_blue}>
          Cancel
        </QueltText>
      </Touchable>
    </View>
  );
}

/** Says which hit is shown, and leads to the others. */
export function SearchBar({ messageSearchResults, messageSearchIndex, hasNoHits, ...search }: Search) {
  const { colors } = useTheme();
  const { bottom } = useSafeAreaInsets();
  const step = (label: string, glyph: 'chevron-left-strong' | 'chevron-right-strong', onPress: () => void) => (
    <Touchable aria-label={label} disabled={!messageSearchResults} keepsFocus hitSlop={10} onPress={onPress}>
      <QueltText Title3_Regular color={messageSearchResults ? colors.primary_accent_blue : colors.labels_tertiary}>
        {GLYPHS[glyph].char}
      </QueltText>
    </Touchable>
  );
  const place = messageSearchResults ? `${messageSearchIndex + 1} of ${messageSearchResults.length}` : '';
  return (
    <View style={[styles.bar, { paddingBottom: bottom + SPACING_12, borderTopColor: colors.border_secondary }]}>
      {/* Not up and down: hits are ordered by relevance, so the next one may be above or below. */}
      {step('Previous result', 'chevron-left-strong', search.previousSearchResult)}
      {step('Next result', 'chevron-right-strong', search.nextSearchResult)}
      <QueltText SubheadRegular role="status" color={colors.figure_secondary} style={styles.place}>
        {hasNoHits ? 'No messages found' : place}
      </QueltText>
      <Touchable hitSlop={12} onPress={search.closeSearch}>
        <QueltText BodyEmphasized color={colors.primary_accent_blue}>
          Done
        </QueltText>
      </Touchable>
    </View>
  );
}

const styles = StyleSheet.create({
  header: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: SPACING_12,
    minHeight: 56,
    paddingHorizontal: SPACING_16,
    paddingBottom: 8,
    borderBottomWidth: StyleSheet.hairlineWidth,
  },
  box: { flex: 1, minHeight: 40, height: 40, borderRadius: 20 },
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: SPACING_24,
    paddingTop: SPACING_12,
    paddingHorizontal: SPACING_16,
    borderTopWidth: StyleSheet.hairlineWidth,
  },
  place: { flex: 1, textAlign: 'center' },
});
