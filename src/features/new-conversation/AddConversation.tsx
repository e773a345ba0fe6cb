import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { ConversationBaseButton } from '@/ui/components/ConversationBaseButton';
import { SearchBox } from '@/ui/components/SearchBox';
import { GLYPHS, QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { ContactsList } from './ContactsList';
import { AddConversationProvider, useAddConversationContext } from './picker-context';

const Container = ({ children }: { children: ReactNode }) => <View style={styles.container}>{children}</View>;

function SearchBar() {
  const { colors } = useTheme();
  const { searchQuery, setSearchQuery } = useAddConversationContext();
  return (
    <SearchBox
      placeholder="Search your friend"
      searchText={searchQuery}
      onChangeText={setSearchQuery}
      onClose={() => setSearchQuery('')}
      containerStyle={[styles.search, { backgroundColor: colors.background_grouped_secondary, borderColor: 'transparent' }]}
    />
  );
}

const CTAButtons = ({ children }: { children: ReactNode }) => <View style={styles.buttons}>{children}</View>;

function CTAButton({ icon, label, onPress }: { icon: ReactNode; label: string; onPress: () => void }) {
  const { colors } = useTheme();
  return (
    <ConversationBaseButton
      onPress={onPress}
      leftContent={icon}
      rightContent={
        <QueltText BodyRegular aria-hidden color={colors.figure_tertiary}>
          {GLYPHS['chevron-right'].char}
        </QueltText>
      }
      style={[styles.button, { backgroundColor: colors.background_grouped_secondary }]}
    >
      <QueltText BodyRegular>{label}</QueltText>
    </ConversationBaseButton>
  );
}

/** The contact picker, put together by each screen from its parts. */
export const AddConversation = Object.assign(({ children }: { children: ReactNode }) => children, {
  Provider: AddConversationProvider,
  Container,
  SearchBar,
  CTAButtons,
  CTAButton,
  ContactsList,
});

const styles = StyleSheet.create({
  container: { flex: 1, width: '100%', maxWidth: 720, alignSelf: 'center', gap: SPACING_12, paddingHorizontal: SPACING_16 },
  search: { minHeight: 44, borderRadius: 22 },
  buttons: { gap: SPACING_16 },
  button: { paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 },
});
