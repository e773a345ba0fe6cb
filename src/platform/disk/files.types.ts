import type { Bytes } from '../crypto/crypto.types';

/** Files by a path below one of the app's folders. */
export type Files = {
  exists(path: string): Promise<boolean>;
  readText(path: string): Promise<string>;
  writeText(path: string, text: string): Promise<void>;
  readBytes(path: string): Promise<Bytes>;
  writeBytes(path: string, bytes: Bytes): Promise<void>;
  /** A missing file is no failure. */
  remove(path: string): Promise<void>;
};
