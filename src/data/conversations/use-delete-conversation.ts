import { type UseMutationOptions, useMutation } from '@tanstack/react-query';
import { useDatabase } from '../use-database';
import { ConversationRepository } from './conversation-repository';

/** Takes the conversation from everybody's list; the row itself stays. */
export function useDeleteConversation(options: Omit<UseMutationOptions<void, Error, string>, 'mutationFn' | 'mutationKey'> = {}) {
  const { db, powerSync, conversationsRepo } = useDatabase();
  return useMutation({
    networkMode: 'always',
    ...options,
    mutationKey: ['delete-conversation'],
    mutationFn: async (id: string) => {
      if (conversationsRepo) await new ConversationRepository(db, powerSync).deleteConversation(id);
    },
  });
}
