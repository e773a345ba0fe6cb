export type Device = {
  /** the identifier under which the server, the keys and the push token know this installation */
  uniqueId(): Promise<string>;
  model(): string;
  name(): string;
};
