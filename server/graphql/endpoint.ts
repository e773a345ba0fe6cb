/*
 * Builds the handler once, with all resolvers, and gives each request its own mark, arrival paths
 * and context. The reader puts long texts into files and leaves marked numbers in the variables; a
 * resolver exchanges such a number for the path through `takeArrival`.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { graphql } from 'graphql';
import type { Notifications } from '../conversations/notifications';
import type { StoredFiles } from '../files/stored-files';
import { answerJson, type Caller } from '../rest/http';
import type { Store } from '../store/store';
import { mediaFields } from './media';
import { notificationFields } from './notifications';
import { pushTokenFields } from './push-tokens';
import { readGraphQLRequest } from './read-request';
import type { GraphQLRequest } from './request';
import { schema } from './schema';

/** Answers GraphQL requests of signed-in devices. */
export function graphqlEndpoint(files: StoredFiles, notifications: Notifications, store: Store) {
  const fields = { ...mediaFields(files), ...notificationFields(notifications), ...pushTokenFields(store) };
  const rootValue = { health: () => 'ok', ...fields };
  return async (request: IncomingMessage, response: ServerResponse, caller: Caller) => {
    // Nobody outside knows the mark, so no text of theirs can pass for a file.
    const mark = randomBytes(16).toString('hex');
    // Each path is noted before anything is written there, so the cleanup also reaches the files
    // of a request that fails halfway.
    const paths: string[] = [];
    const newPath = () => {
      const path = files.newArrival();
      paths.push(path);
      return path;
    };
    try {
      const { query, variables, arrivals } = await readGraphQLRequest(request, mark, newPath);
      // The mark followed by 1 gives the second arrival; a text without the mark gives undefined.
      const takeArrival = (text: string) => (text.startsWith(mark) ? arrivals[Number(text.slice(mark.length))] : undefined);
      const contextValue: GraphQLRequest = { caller, takeArrival };
      answerJson(response, 200, await graphql({ schema, source: query, variableValues: variables, rootValue, contextValue }));
    } finally {
      // A kept arrival has been renamed by now, and dropping its old path does nothing.
      for (const path of paths) await files.drop(path);
    }
  };
}
