/*
 * Lists the conversations in titled sections with a search field and lets the person tick several
 * of them. The loaded conversations pass through pickerSections, which gets the search text and
 * the excluded id, and the result feeds both the list and the check for equal names. The choice
 * lives either with the parent or in local state, and the rest of the code uses it through one
 * pair of value and setter.
 */
import { useEffect, useMemo, useState } from 'react';
import { SectionList, StyleSheet, View } from 'react-native';
import type { ChatConversation } from '@/chat/chat-message';
import { getConversationName } from '@/chat/people-names';
import { EMPTY_ARRAY } from '@/chat/store/chat-state';
import { useUser } from '@/chat/store/chat-store';
import { useEveryConversation } from '@/data/conversations/every-conversation';
import { COLUMN } from '@/platform/screen/screen-size';
import { ListSearch } from '@/ui/components/fields/ListSearch';
import { marks } from '@/ui/components/icons/drawings';
import { placeAmong } from '@/ui/components/rows/ConversationBaseButton';
import { PeopleLetter, PeopleLine, PeopleRow } from '@/ui/components/rows/people-list';
import { Blank } from '@/ui/components/waiting/Blank';
import { Waiting } from '@/ui/components/waiting/Waiting';
import { QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { pickerSections, stillOffered } from './picker-sections';

type Props = {
  /** in the order of picking */
  selectedConversations?: ChatConversation[];
  /** Without it the picker keeps the choice to itself. */
  onSelectConversations?: (conversations: ChatConversation[]) => void;
  /**
   * Passed both to the building of the sections and to the check of what is still offered, so the
   * list and the choice follow the same exclusion.
   */
  excludeConversationId?: string;
};

/** All conversations that something can be sent to, to pick one or several. */
export function ConversationPicker({ selectedConversations = EMPTY_ARRAY, onSelectConversations, excludeConversationId }: Props) {
  const { colors } = useTheme();
  // An empty id stands in while there is no user, as the hooks below run in every render.
  const userId = useUser()?.id ?? '';
  const [search, setSearch] = useState('');
  const { data, isPending, error } = useEveryConversation(userId);
  const sections = useMemo(
    () => pickerSections(data ?? [], { userId, search, excludedId: excludeConversationId }),
    [data, userId, search, excludeConversationId],
  );
  /** names that several of them have */
  const sameNamed = useMemo(() => {
    // One pass with two sets: a name goes into "met" the first time and into "again" from then on.
    // "Ann", "Bob", "Ann" leaves just "Ann" in "again". As the sections depend on the search,
    // names are compared among the rows on show.
    const [met, again] = [new Set<string>(), new Set<string>()];
    for (const one of sections.flatMap(({ data }) => data)) {
      const name = getConversationName(one, userId) ?? '';
      (met.has(name) ? again : met).add(name);
    }
    return again;
  }, [sections, userId]);
  const [own, setOwn] = useState<ChatConversation[]>(EMPTY_ARRAY);
  // The callback alone decides who holds the choice. If selectedConversations comes without it,
  // the local state is used and the prop is ignored.
  const [picked, setPicked] = onSelectConversations ? [selectedConversations, onSelectConversations] : [own, setOwn];
  // Depends on the data alone, so the choice is checked when the conversations change and not
  // after each tap.
  useEffect(() => {
    const left = data && stillOffered(picked, data, { userId, excludedId: excludeConversationId });
    // The identity check avoids a needless update when the same array comes back. While there is
    // no data, "left" is undefined and the choice stays untouched.
    if (left && left !== picked) setPicked(left);
  }, [data]);
  // A set of ids, because a conversation that was loaded again may be another object with the same
  // id.
  const selected = new Set(picked.map(({ id }) => id));
  const toggleConversation = (conversation: ChatConversation) => {
    // Taking the conversation out first serves both cases: it is either left out or added at the
    // end. From A, B, C a tap on B gives A, C, and another tap gives A, C, B, which keeps the
    // order of picking.
    const others = picked.filter(({ id }) => id !== conversation.id);
    setPicked(selected.has(conversation.id) ? others : [...others, conversation]);
  };

  // These returns have to stay below the last hook, since React needs the same hooks in the same
  // order in every render.
  if (isPending) return <Waiting />;
  if (error)
    return (
      <View style={styles.middle}>
        <QueltText BodyRegular role="alert">{`Error: ${error.message}`}</QueltText>
      </View>
    );
  // The empty text depends on the search: a fruitless search quotes the trimmed words, while an
  // empty field says that there are no other conversations.
  return (
    <View style={styles.column}>
      <ListSearch isOnCards placeholder="Search conversations" text={search} onChange={setSearch} />
      <SectionList
        sections={sections}
        extraData={picked}
        keyExtractor={({ id }) => id}
        stickySectionHeadersEnabled
        keyboardShouldPersistTaps="handled"
        keyboardDismissMode="on-drag"
        showsVerticalScrollIndicator={false}
        initialNumToRender={16}
        contentContainerStyle={styles.content}
        renderSectionHeader={({ section }) => <PeopleLetter>{section.title}</PeopleLetter>}
        renderItem={({ item, index, section }) => {
          // The same fallback as in sameNamed, so that the lookup below finds the name under the
          // same string.
          const name = getConversationName(item, userId) ?? '';
          // For a name that occurs more than once, the conversation is named again as if it had no
          // name of its own, and the result is shown as a second line. Direct conversations are
          // left out. The label for assistive technology gets the same addition, so that rows with
          // equal names can be told apart there too.
          const members = sameNamed.has(name) && item.type !== 'direct' ? getConversationName({ ...item, name: null }, userId) : undefined;
          return (
            <PeopleRow
              name={name}
              index={placeAmong(index, section.data.length)}
              role="checkbox"
              aria-label={members ? `${name}, ${members}` : name}
              aria-checked={selected.has(item.id)}
              end={<CheckBox isChecked={selected.has(item.id)} />}
              onPress={() => toggleConversation(item)}
            >
              <QueltText BodyRegular numberOfLines={1}>
                {name}
              </QueltText>
              {members && (
                <QueltText FootnoteRegular color={colors.figure_secondary} numberOfLines={1}>
                  {members}
                </QueltText>
              )}
            </PeopleRow>
          );
        }}
        ItemSeparatorComponent={PeopleLine}
        ListEmptyComponent={
          <Blank
            glyph="magnifying-glass"
            title={search ? 'Nothing found' : 'No other conversations'}
            text={search ? `No conversation matches “${search.trim()}”.` : 'There is no other conversation yet.'}
          />
        }
      />
    </View>
  );
}

/**
 * Only a picture of the state: the row itself has the checkbox role and aria-checked, so the box
 * is hidden from assistive technology to avoid a second announcement.
 */
function CheckBox({ isChecked }: { isChecked: boolean }) {
  const { colors } = useTheme();
  const look = isChecked
    ? { backgroundColor: colors.primary_accent_blue, borderColor: colors.primary_accent_blue }
    : { borderColor: colors.figure_tertiary };
  return (
    <View aria-hidden style={[styles.box, look]}>
      {isChecked && <Drawing path={marks.check} width={14} height={14} color={colors.white} />}
    </View>
  );
}

/**
 * flexGrow lets the content fill the list's height even when there are few rows or none, and still
 * grow beyond it and scroll.
 */
const styles = StyleSheet.create({
  middle: { flex: 1, alignItems: 'center', justifyContent: 'center' },
  column: { flex: 1, ...COLUMN, gap: SPACING_12, paddingHorizontal: SPACING_16 },
  content: { flexGrow: 1, paddingBottom: SPACING_16 },
  box: { width: 22, height: 22, borderRadius: 6, borderWidth: 1.5, alignItems: 'center', justifyContent: 'center' },
});
