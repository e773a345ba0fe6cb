import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { COLUMN } from '@/platform/screen/screen-size';
import { SearchBox } from '@/ui/components/fields/SearchBox';
import { ActionRow } from '@/ui/components/rows/ActionRow';
import { SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { ContactPermissionBanner } from './ContactPermissionBanner';
import { ContactsList } from './ContactsList';
import { InviteesList } from './InviteesList';
import { AddConversationProvider, useAddConversationContext } from './picker-context';
import { SelectedMembersStrip } from './SelectedMembersStrip';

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

/** Hidden while somebody searches: above the keyboard there is little room for the results. */
function CTAButtons({ children }: { children: ReactNode }) {
  const { searchQuery } = useAddConversationContext();
  return searchQuery.trim() ? null : <View style={styles.buttons}>{children}</View>;
}

/** The contact picker, put together by each screen from its parts. */
export const AddConversation = Object.assign(({ children }: { children: ReactNode }) => children, {
  Provider: AddConversationProvider,
  Container,
  SearchBar,
  CTAButtons,
  CTAButton: ActionRow,
  ContactsList,
  InviteesList,
  SelectedMembersStrip,
  ContactPermissionBanner,
});

const styles = StyleSheet.create({
  container: { flex: 1, ...COLUMN, gap: SPACING_12, paddingHorizontal: SPACING_16 },
  search: { minHeight: 44, borderRadius: 22 },
  buttons: { gap: SPACING_16 },
});
