/*
 * Draws the people of the picker in titled sections and decides what a press on one does. Without
 * a search they are the user's own contacts; with one, local matches are joined with the server's
 * hits, and both searches follow the deferred text from the picker's context. A press starts a
 * chat in direct mode and otherwise toggles the person in the shared selection. When no section is
 * left, `Nobody` explains why.
 */
import { useNavigation } from '@react-navigation/native';
import type { NativeStackNavigationProp } from '@react-navigation/native-stack';
import { useEffect, useMemo } from 'react';
import { SectionList } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useUserDiscoverySearch } from '@/api/queries/people-queries';
import { useOwnContacts } from '@/data/people/own-contacts';
import { usePowerSyncContext } from '@/data/use-database';
import { useContactSearch } from '@/features/contacts/contact-search';
import { useHomeSearchText } from '@/navigation/home-search';
import type { RouteParams } from '@/navigation/route-params';
import { ROUTES } from '@/navigation/routes';
import { tabsName } from '@/navigation/tabs-name';
import { placeAmong } from '@/ui/components/rows/ConversationBaseButton';
import { PeopleLetter, PeopleLine } from '@/ui/components/rows/people-list';
import { RowGuard } from '@/ui/components/rows/RowGuard';
import { Blank } from '@/ui/components/waiting/Blank';
import { Waiting } from '@/ui/components/waiting/Waiting';
import { SPACING_24 } from '@/ui/design';
import { ContactSyncCard } from './ContactSyncCard';
import { PersonRow } from './PersonRow';
import { useAddConversationContext } from './picker-context';
import { fromContact, fromHit, type SelectableUser, toSections } from './selectable-user';
import { useStartDirect } from './use-start-direct';

/** The person's contacts, and while they search, everybody on the server whose name matches. */
export function ContactsList() {
  const { bottom } = useSafeAreaInsets();
  const { contactsRepo, networkStatus: isOnline } = usePowerSyncContext();
  const { startDirect, startingWith } = useStartDirect();
  const {
    searchQuery,
    deferredSearchQuery,
    conversationType,
    participants,
    toggleParticipant,
    currentUser,
    existingDirectConversationUserIds,
    existingConversationParticipantIds,
    isMemberSought,
  } = useAddConversationContext();
  const ownId = currentUser?.id;
  const isDirect = conversationType === 'direct';
  // Blanks alone are no search: two spaces trim to nothing, and the full contact list stays.
  const isSearch = searchQuery.trim() !== '';

  // These ids aren't to be offered: the user, people with a direct chat, and those already in the
  // conversation. A missing id turns into an empty array, which `flatMap` drops, so `[undefined,
  // 'a', 'b']` becomes `['a', 'b']`. The memo keeps the array's identity, on which the sections
  // below depend.
  const excluded = useMemo(
    () => [ownId, ...existingDirectConversationUserIds, ...existingConversationParticipantIds].flatMap((id) => id || []),
    [ownId, existingDirectConversationUserIds, existingConversationParticipantIds],
  );
  const contacts = useOwnContacts(ownId);
  const local = useContactSearch({ contactsRepo, ownerUserId: ownId });
  const discovery = useUserDiscoverySearch(deferredSearchQuery, excluded);
  // Taken out of `local` so that the effect depends on this function alone and not on the whole
  // object.
  const { handleSearch } = local;
  useEffect(() => handleSearch(deferredSearchQuery), [handleSearch, deferredSearchQuery]);

  const sections = useMemo(() => {
    // Applied to the user's own contacts only. The discovery query gets the excluded ids as an
    // argument instead, so its hits are used as they come.
    const isOffered = ({ id }: SelectableUser) => !excluded.includes(id);
    if (!isSearch) return toSections((contacts.data ?? []).map(fromContact).filter(isOffered));
    // Local results count only while that search is active. Server data that hasn't arrived adds
    // nothing, so local matches can show without waiting for it.
    const own = local.isSearchActive ? local.searchResults.map(fromContact).filter(isOffered) : [];
    return toSections([...own, ...(discovery.data?.users ?? []).map(fromHit)]);
  }, [isSearch, contacts.data, local.isSearchActive, local.searchResults, discovery.data, excluded]);

  // The typed text runs ahead of the deferred one. With `ann` in the field and `an` still in the
  // local search the two differ, which counts as searching and keeps the empty message from
  // flashing up between two letters.
  const isSearching = discovery.isFetching || local.searchQuery !== searchQuery;
  // A set spares each row a walk through all participants.
  const selected = useMemo(() => new Set(participants.map(({ id }) => id)), [participants]);
  // A chat is started from the id alone, while the selection takes the whole person.
  const press = isDirect ? ({ id }: SelectableUser) => startDirect(id) : toggleParticipant;

  // Waiting here also holds back the sync card: contacts that haven't loaded look like an empty
  // list to `isWanted`, and the card would be offered too early.
  if (contacts.isPending) return <Waiting />;
  // With `handled` a row takes a tap while the keyboard is open, where otherwise the first tap
  // would only close it. `flexGrow` lets the content fill the height even when there is only the
  // empty message.
  return (
    <>
      <ContactSyncCard isWanted={isDirect && !contacts.data?.length} />
      <SectionList
        sections={sections}
        keyExtractor={({ id }) => id}
        stickySectionHeadersEnabled
        renderSectionHeader={({ section }) => <PeopleLetter>{section.title}</PeopleLetter>}
        renderItem={({ item, index, section }) => (
          <RowGuard what="person">
            <PersonRow
              user={item}
              index={placeAmong(index, section.data.length)}
              isSelectable={!isDirect}
              isSelected={selected.has(item.id)}
              isBusy={item.id === startingWith}
              onPress={press}
            />
          </RowGuard>
        )}
        ItemSeparatorComponent={PeopleLine}
        keyboardShouldPersistTaps="handled"
        keyboardDismissMode="on-drag"
        showsVerticalScrollIndicator={false}
        contentContainerStyle={{ flexGrow: 1, paddingBottom: bottom + SPACING_24 }}
        ListEmptyComponent={
          isSearch && isSearching ? null : (
            <Nobody
              query={searchQuery.trim()}
              isDirect={isDirect}
              isMember={isMemberSought}
              isOnline={isOnline}
              hasFailed={discovery.isError}
            />
          )
        }
      />
    </>
  );
}

type NobodyProps = { query: string; isDirect: boolean; isMember: boolean; isOnline: boolean; hasFailed: boolean };

/**
 * The first case that holds wins, so the order ranks the reasons. Membership explains the empty
 * list whatever the network does, and being offline is named before a failed search because it may
 * be the cause of the failure.
 */
function Nobody({ query, isDirect, isMember, isOnline, hasFailed }: NobodyProps) {
  const navigation = useNavigation<NativeStackNavigationProp<RouteParams>>();
  // The text is stored before navigating, so it is already in place when the chats tab appears.
  // `popTo` goes back to the home screen instead of stacking another one.
  const searchChats = () => {
    useHomeSearchText.setState({ text: query });
    navigation.popTo(ROUTES.HOME, { screen: tabsName.chats });
  };
  if (!query)
    return <Blank glyph="magnifying-glass" title="Who are you looking for?" text="Type a name, a username or an e-mail address." />;
  if (isMember)
    return (
      <Blank glyph="person-2-fill" title="Already in this group" text="Whoever you are looking for is a member, or has been invited." />
    );
  if (!isOnline)
    return <Blank glyph="magnifying-glass" title="You are offline" text="Only your own contacts can be found until you are back." />;
  if (hasFailed)
    return <Blank glyph="magnifying-glass" title="The search failed" text="The server didn't answer. Please try again in a moment." />;
  // Only direct mode goes on to the last message, because opening an existing chat wouldn't help
  // somebody who is filling a group.
  if (!isDirect) return <Blank glyph="magnifying-glass" title="Nobody found" text="Check the spelling, or try their username." />;
  return (
    <Blank
      glyph="magnifying-glass"
      title="Nobody new found"
      text="People you already chat with are among your chats."
      action="Search your chats"
      onAction={searchChats}
    />
  );
}
