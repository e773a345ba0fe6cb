/*
 * Declares and answers the mutation that stores an upload: it takes the file written while the
 * request arrived, or decodes a short text itself, and hands the path to `files.keep`.
 */
import { writeFile } from 'node:fs/promises';
import { GraphQLError } from 'graphql';
import type { StoredFiles } from '../files/stored-files';
import type { GraphQLRequest } from './request';

export const mediaSchema = `
  input ChatMediaInput { media: String!, type: String! }
  type StoredMedia { name: String! }
  extend type Mutation {
    "Stores a file that comes as base64 text. The name that is answered is its address below /media."
    createChatMediaApp(input: ChatMediaInput!): StoredMedia!
  }
`;

export const mediaFields = (files: StoredFiles) => ({
  async createChatMediaApp({ input }: { input: { media: string; type: string } }, request: GraphQLRequest) {
    let arrival = request.takeArrival(input.media);
    if (!arrival) {
      const bytes = Buffer.from(input.media, 'base64');
      // The decoder skips foreign characters instead of failing, so the bytes are encoded again
      // and compared: 'no base64!' would come back as 'nobase64'.
      if (bytes.toString('base64') !== input.media) throw new GraphQLError('The file is no valid base64.');
      arrival = files.newArrival();
      await writeFile(arrival, bytes);
    }
    return { name: await files.keep(arrival, input.type, request.caller.userId) };
  },
});
