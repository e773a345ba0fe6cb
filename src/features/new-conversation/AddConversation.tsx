import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { ConversationBaseButton } from '@/ui/components/ConversationBaseButton';
import { SearchBox } from '@/ui/components/SearchBox';
import { GLYPHS, type GlyphName, QueltText, SPACING_12, SPACING_16, useTheme } from '@/ui/design';
import { ContactPermissionBanner } from './ContactPermissionBanner';
import { ContactsList } from './ContactsList';
import { InviteesList } from './InviteesList';
import { AddConversationProvider, useAddConversationContext } from './picker-context';
import { SelectedMembersStrip } from './SelectedMembersStrip';
import { RowEnd } from './SettingsCard';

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

/** They make room for what is found, which the keyboard leaves little of. */
function CTAButtons({ children }: { children: ReactNode }) {
  const { searchQuery } = useAddConversationContext();
  return searchQuery.trim() ? null : <View style={styles.buttons}>{children}</View>;
}

function CTAButton({ icon, label, onPress }: { icon: GlyphName; label: string; onPress: () => void }) {
  const { colors } = useTheme();
  return (
    <ConversationBaseButton
      onPress={onPress}
      leftContent={
        <View style={[styles.disc, { backgroundColor: colors.primary_accent_blue_15 }]}>
          <QueltText BodyRegular aria-hidden color={colors.primary_accent_blue}>
            {GLYPHS[icon].char}
          </QueltText>
        </View>
      }
      rightContent={<RowEnd />}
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
  InviteesList,
  SelectedMembersStrip,
  ContactPermissionBanner,
});

const styles = StyleSheet.create({
  container: { flex: 1, width: '100%', maxWidth: 720, alignSelf: 'center', gap: SPACING_12, paddingHorizontal: SPACING_16 },
  search: { minHeight: 44, borderRadius: 22 },
  buttons: { gap: SPACING_16 },
  disc: { width: 40, height: 40, borderRadius: 20, alignItems: 'center', justifyContent: 'center' },
  button: { paddingHorizontal: SPACING_16, paddingVertical: SPACING_12 },
});
