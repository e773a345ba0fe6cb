/**
 * The system key store: one entry for each service name.
 * 'unlocked' entries can be read only while the device is unlocked, 'first-unlock' ones from the first unlock after its start.
 * No entry ever leaves the device.
 */
export type Secrets = {
  /** The entries stay when the app is removed, and the next installation finds them. */
  outliveApp: boolean;
  read(service: string): Promise<string | null>;
  write(service: string, account: string, secret: string, readable?: 'unlocked' | 'first-unlock'): Promise<void>;
  /** Lets an entry that was written as 'unlocked' be read from the first unlock on. */
  readEarlier(service: string): Promise<void>;
  remove(service: string): Promise<void>;
};

/** The encrypted key-value store. */
export type Vault = {
  read(key: string): Promise<string | null>;
  write(key: string, value: string): Promise<void>;
  remove(key: string): Promise<void>;
  clear(): Promise<void>;
};
