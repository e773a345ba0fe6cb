import { useMemo, useState } from 'react';
import { ActivityIndicator, SectionList, StyleSheet, View } from 'react-native';
import type { ChatConversation } from '@/chat/chat-message';
import { getConversationName } from '@/chat/people-names';
import { EMPTY_ARRAY } from '@/chat/store/chat-state';
import { useUser } from '@/chat/store/chat-store';
import { useAllConversationsQuery } from '@/data/conversations/conversation-queries';
import { COLUMN } from '@/platform/screen/screen-size';
import { SearchBox } from '@/ui/components/fields/SearchBox';
import { marks } from '@/ui/components/icons/drawings';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { ConversationBaseButton, placeAmong } from '@/ui/components/rows/ConversationBaseButton';
import { QueltText, SPACING_8, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { Drawing } from '@/ui/design/icons/Drawing';
import { MivraText } from '@/ui/design/typography/MivraText';
import { pickerSections } from './picker-sections';

type Props = {
  /** in the order of picking */
  selectedConversations?: ChatConversation[];
  /** Without it the picker keeps the choice to itself. */
  onSelectConversations?: (conversations: ChatConversation[]) => void;
  excludeConversationId?: string;
};

/** All conversations that something can be sent to, to pick one or several. */
export function ConversationPicker({ selectedConversations = EMPTY_ARRAY, onSelectConversations, excludeConversationId }: Props) {
  const { colors } = useTheme();
  const userId = useUser()?.id ?? '';
  const [search, setSearch] = useState('');
  const { data, isPending, error } = useAllConversationsQuery();
  const sections = useMemo(
    () => pickerSections(data ?? [], { userId, search, excludedId: excludeConversationId }),
    [data, userId, search, excludeConversationId],
  );
  const [own, setOwn] = useState<ChatConversation[]>(EMPTY_ARRAY);
  const [picked, setPicked] = onSelectConversations ? [selectedConversations, onSelectConversations] : [own, setOwn];
  const selected = new Set(picked.map(({ id }) => id));
  const toggleConversation = (conversation: ChatConversation) => {
    const others = picked.filter(({ id }) => id !== conversation.id);
    setPicked(selected.has(conversation.id) ? others : [...others, conversation]);
  };

  if (isPending) return <ActivityIndicator aria-label="Loading" size="large" color={colors.primary_accent_blue} style={styles.middle} />;
  if (error)
    return (
      <View style={styles.middle}>
        <QueltText BodyRegular role="alert">{`Error: ${error.message}`}</QueltText>
      </View>
    );
  return (
    <View style={styles.column}>
      <SearchBox
        placeholder="Search conversations"
        searchText={search}
        onChangeText={setSearch}
        onClose={() => setSearch('')}
        containerStyle={[styles.search, { backgroundColor: colors.fill_secondary, borderColor: colors.fill_secondary }]}
      />
      <SectionList
        sections={sections}
        extraData={picked}
        keyExtractor={({ id }) => id}
        stickySectionHeadersEnabled
        keyboardShouldPersistTaps="handled"
        keyboardDismissMode="on-drag"
        initialNumToRender={16}
        contentContainerStyle={styles.content}
        renderSectionHeader={({ section }) => (
          <View style={[styles.heading, { backgroundColor: colors.fill_primary }]}>
            <MivraText Body role="heading" numberOfLines={1} color={colors.figure_tertiary}>
              {section.title}
            </MivraText>
          </View>
        )}
        renderItem={({ item, index, section }) => {
          const name = getConversationName(item, userId) ?? '';
          return (
            <ConversationBaseButton
              role="checkbox"
              aria-label={name}
              aria-checked={selected.has(item.id)}
              index={placeAmong(index, section.data.length)}
              showSeparator={index < section.data.length - 1}
              leftContent={<NameAvatar name={name} size={48} />}
              rightContent={<CheckBox isChecked={selected.has(item.id)} />}
              onPress={() => toggleConversation(item)}
              style={[styles.row, { backgroundColor: colors.fill_secondary }]}
            >
              <QueltText BodyRegular numberOfLines={1}>
                {name}
              </QueltText>
            </ConversationBaseButton>
          );
        }}
        ListEmptyComponent={
          <QueltText BodyRegular color={colors.figure_secondary} style={styles.nobody}>
            {search ? `No conversation matches “${search.trim()}”.` : 'There is no other conversation yet.'}
          </QueltText>
        }
      />
    </View>
  );
}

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

const styles = StyleSheet.create({
  middle: { flex: 1, alignItems: 'center', justifyContent: 'center' },
  column: { flex: 1, ...COLUMN },
  search: { minHeight: 42, height: 42, borderRadius: 36, marginHorizontal: SPACING_16, marginBottom: SPACING_8 },
  content: { flexGrow: 1, paddingHorizontal: SPACING_16, paddingBottom: SPACING_16 },
  heading: { paddingHorizontal: SPACING_12, paddingVertical: SPACING_8 },
  row: { paddingVertical: SPACING_8, paddingHorizontal: SPACING_12, gap: SPACING_12 },
  box: { width: 22, height: 22, borderRadius: 6, borderWidth: 1.5, alignItems: 'center', justifyContent: 'center' },
  nobody: { textAlign: 'center', padding: SPACING_16 },
});
