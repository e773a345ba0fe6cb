/*
 * Reads the phone's address book and lists the contacts that can be invited. `useDeviceContacts`
 * supplies them, and `invitableContacts` makes sections out of them, the user's own contacts and
 * the search text. A search that leaves no section hands over to `ContactsList`, which takes the
 * same text from the picker's context.
 */
import { useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { SectionList, StyleSheet, View } from 'react-native';
import { contactKeys, useOwnContacts } from '@/data/people/own-contacts';
import { type DeviceContact, useContactConfig } from '@/features/contacts/contact-config';
import { log } from '@/platform/basics/log';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { PeopleLetter, PeopleLine } from '@/ui/components/rows/people-list';
import { Blank } from '@/ui/components/waiting/Blank';
import { QueltText, SPACING_12, useTheme } from '@/ui/design';
import { ContactsList } from './ContactsList';
import { invitableContacts, nameOf } from './invitable-contacts';
import { useAddConversationContext } from './picker-context';

/**
 * With `enabled` false this starts no reading of its own, but still returns what another caller
 * has put into the cache.
 */
export function useDeviceContacts(enabled = true) {
  const { deviceReader } = useContactConfig();
  return useQuery({
    queryKey: contactKeys.device,
    queryFn: async (): Promise<DeviceContact[]> => {
      try {
        // A refused permission gives an empty list, and so does a failure once it is logged, so
        // callers can't tell either from an empty address book. The inner `await` matters: without
        // it a rejection of `getAllContacts` would pass by the `catch`.
        return (await deviceReader.checkPermission()) ? await deviceReader.getAllContacts() : [];
      } catch (failure) {
        log.error('[InviteesList] Error loading device contacts:', failure);
        return [];
      }
    },
    networkMode: 'always',
    enabled,
  });
}

/** The people of the phone's address book who aren't on Mivra yet. When the search finds none of them it goes on to those who are. */
export function InviteesList() {
  const { colors } = useTheme();
  const { showInvitees, currentUser, searchQuery } = useAddConversationContext();
  const { data: own } = useOwnContacts(currentUser?.id);
  const { data: device } = useDeviceContacts(showInvitees);
  // The empty defaults let this run before the queries have answered. As a hook it must stay above
  // the early returns.
  const sections = useMemo(() => invitableContacts(device ?? [], own ?? [], searchQuery), [device, own, searchQuery]);
  // `undefined` means that the contacts aren't read yet, and nothing is drawn. An empty array is
  // truthy, passes, and reaches the messages below.
  if (!showInvitees || !device) return null;
  if (!sections.length && searchQuery.trim()) return <ContactsList />;
  if (!sections.length)
    return <Blank glyph="contact" title="Let friends find you" text={`Tell them your username. It is @${currentUser?.alias}.`} />;
  // The key is the record id, else the contact's id, else the position. `??` moves on only at null
  // or undefined.
  return (
    <SectionList
      sections={sections}
      keyExtractor={(contact, at) => contact.recordID ?? contact.id ?? String(at)}
      stickySectionHeadersEnabled
      renderSectionHeader={({ section }) => <PeopleLetter>{section.title}</PeopleLetter>}
      ItemSeparatorComponent={PeopleLine}
      renderItem={({ item }) => (
        <View style={styles.row}>
          <NameAvatar name={item.displayName || item.givenName || 'U'} size={48} />
          <View style={styles.texts}>
            <QueltText BodyRegular numberOfLines={1}>
              {nameOf(item)}
            </QueltText>
            {item.phoneNumbers?.[0] && (
              <QueltText SubheadRegular numberOfLines={1} color={colors.figure_secondary}>
                {item.phoneNumbers[0].number}
              </QueltText>
            )}
          </View>
          <QueltText BodyEmphasized color={colors.primary_accent_blue}>
            Invite
          </QueltText>
        </View>
      )}
    />
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: SPACING_12, minHeight: 64 },
  texts: { flex: 1 },
});
