import type { Caller } from '../rest/http';

/** What every field gets beside its arguments. */
export type GraphQLRequest = {
  caller: Caller;
  /** The path of a file that came in place of this text, which is then the caller's to move. */
  takeArrival(text: string): string | undefined;
};
