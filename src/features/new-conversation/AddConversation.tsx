/*
 * Hangs the parts of a contact picker on one component that itself only returns its children.
 * SearchBar and CTAButtons share the search text through the picker context, so both have to stand
 * inside Provider.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { COLUMN } from '@/platform/screen/screen-size';
import { ListSearch } from '@/ui/components/fields/ListSearch';
import { ActionRow } from '@/ui/components/rows/ActionRow';
import { SPACING_12, SPACING_16 } from '@/ui/design';
import { ContactPermissionBanner } from './ContactPermissionBanner';
import { ContactsList } from './ContactsList';
import { InviteesList } from './InviteesList';
import { AddConversationProvider, useAddConversationContext } from './picker-context';
import { SelectedMembersStrip } from './SelectedMembersStrip';

const Container = ({ children }: { children: ReactNode }) => <View style={styles.container}>{children}</View>;

/**
 * Writes each change of the text into the context, where CTAButtons reads it.
 */
function SearchBar() {
  const { searchQuery, setSearchQuery } = useAddConversationContext();
  return <ListSearch isOnCards placeholder="Search your friend" text={searchQuery} onChange={setSearchQuery} />;
}

/** Hidden while somebody searches: above the keyboard there is little room for the results. */
function CTAButtons({ children }: { children: ReactNode }) {
  // The text is trimmed for the test, so blanks alone leave the buttons in place.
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

/**
 * The order matters in the container: gap and paddingHorizontal come after COLUMN and win over
 * such keys in it, while flex comes before and would give way.
 */
const styles = StyleSheet.create({
  container: { flex: 1, ...COLUMN, gap: SPACING_12, paddingHorizontal: SPACING_16 },
  buttons: { gap: SPACING_16 },
});
