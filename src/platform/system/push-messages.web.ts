import type { PushMessages } from './push-messages.types';

/** An open page hears everything over its socket. */
export const pushMessages: PushMessages = {
  isAvailable: () => false,
  listen() {},
  launchAddress: async () => undefined,
  token: async () => '',
  tokenTries: 1,
  onToken: () => () => {},
  hasOneToken: false,
  mayNotify: async () => undefined,
};
