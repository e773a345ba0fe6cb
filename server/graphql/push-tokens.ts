/*
 * Declares and answers the mutation that replaces a person's push token, with both statements
 * inside one `store.atomically` call.
 */
import { GraphQLError } from 'graphql';
import type { Store } from '../store/store';
import type { GraphQLRequest } from './request';

export const pushTokenSchema = `
  input UpdateFcmToken { userID: String!, insertFcmToken: String!, removeFcmToken: String! }
  extend type Mutation {
    "Where somebody's pushes go from now on. The other token is forgotten; an empty one stands for none."
    updateUserFcmToken(input: UpdateFcmToken!): Boolean
  }
`;

type Change = { input: { userID: string; insertFcmToken: string; removeFcmToken: string } };

export const pushTokenFields = (store: Store) => ({
  updateUserFcmToken({ input: { userID, insertFcmToken, removeFcmToken } }: Change, { caller }: GraphQLRequest) {
    // The id in the input has to be the caller's own; it selects nobody else.
    if (userID !== caller.userId) throw new GraphQLError("Somebody else's pushes are theirs.");
    store.atomically(() => {
      // A token that has passed to another person stays theirs, as the user must match too.
      // Deleting comes first, so sending the same token twice still leaves it stored.
      store.run('DELETE FROM push_tokens WHERE token = ? AND user_id = ?', removeFcmToken, userID);
      // A phone has one person at a time.
      if (insertFcmToken) store.run('INSERT OR REPLACE INTO push_tokens (token, user_id) VALUES (?, ?)', insertFcmToken, userID);
    });
    return true;
  },
});
