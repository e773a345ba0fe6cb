/** What the server put into a push: texts, `type` among them. */
export type PushData = Record<string, unknown>;

export type PushMessages = {
  /** Whether this build knows a push messaging service. */
  isAvailable(): boolean;
  /** Every push, whether anybody looks at the app or not; a phone that was woken for one sleeps again when the promise ends. */
  listen(receive: (data: PushData, messageId?: string) => Promise<unknown>): void;
  /** The address in the notification that started the app. One that is pressed later comes as "backgroundNotificationNavigation". */
  launchAddress(): Promise<string | undefined>;
  /** Under which this installation gets its pushes. */
  token(): Promise<string>;
  /** how often the service may need to be asked for the token */
  tokenTries: number;
  /** The service has given this installation another token. */
  onToken(listener: (token: string) => void): () => void;
  /** Calls ring through the same token as messages, so the device's row names it. */
  hasOneToken: boolean;
  /** Whether notifications are shown, after asking the person or without; nothing where that is unknown. */
  mayNotify(asks: boolean): Promise<boolean | undefined>;
};
