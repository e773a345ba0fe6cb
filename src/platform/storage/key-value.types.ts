export type KeyValue = {
  read(key: string): Promise<string | null>;
  write(key: string, value: string): Promise<void>;
  remove(key: string): Promise<void>;
  /** Removes every entry whose key has this part. */
  removeAll(part: string): Promise<void>;
};

/** A named store that answers at once. In browsers it is plain local storage: no secrets. */
export type FastStore = {
  read(key: string): string | undefined;
  write(key: string, value: string): void;
  remove(key: string): void;
  keys(): string[];
  clear(): void;
};
