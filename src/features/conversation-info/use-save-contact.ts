import { useMutation, useQueryClient } from '@tanstack/react-query';
import { getChatUser } from '@/api/queries/people-queries';
import { useUser } from '@/chat/store/chat-store';
import { conversationKeys } from '@/data/conversations/conversation-queries';
import { logged } from '@/data/read-or';
import { useDatabase } from '@/data/use-database';
import { log } from '@/platform/basics/log';
import { alerts } from '@/platform/system/alerts';

/** Somebody as the server knows them now. */
export const fetchUserDetails = (userId: string) => logged('Error fetching user details:', () => getChatUser({ id: userId }));

type Saved = {
  contactUserId: string;
  /** where their name is to change at once */
  conversationId?: string;
};

/** Puts somebody among the person's contacts, with the name that they have now. */
export function useSaveContact() {
  const { contactsRepo } = useDatabase();
  const cache = useQueryClient();
  const ownerUserId = useUser()?.id;
  return useMutation({
    networkMode: 'always',
    mutationFn: async ({ contactUserId }: Saved) => {
      if (!ownerUserId) throw new Error('Current user not found');
      const { alias, firstName, lastName, email, userAvatar, accessRole } = await fetchUserDetails(contactUserId);
      return contactsRepo.createContact({
        ownerUserId,
        // The id that was asked for, whatever the server's answer says.
        contactUserId,
        alias,
        firstName,
        lastName,
        email,
        avatarUrl: userAvatar,
        accessRole,
        status: 'active',
        isFavorite: false,
        isBlocked: false,
        chatStatus: 'offline',
        isOnline: false,
      });
    },
    onSuccess(_row, { conversationId }) {
      if (conversationId) void cache.invalidateQueries({ queryKey: conversationKeys.one(conversationId) });
      return cache.invalidateQueries({ queryKey: conversationKeys.lists });
    },
    onError(failure) {
      log.error('Failed to save contact:', failure);
      alerts.show("Couldn't save the contact", 'Check your connection and try again.');
    },
  });
}
