/** What the server put into a push: texts, `type` among them. */
export type PushData = Record<string, unknown>;

export type PushMessages = {
  /** Whether this build knows a push messaging service. */
  isAvailable(): boolean;
  /** Every push, whether anybody looks at the app or not; a phone that was woken for one sleeps again when the promise ends. */
  listen(receive: (data: PushData, messageId?: string) => Promise<unknown>): void;
};
