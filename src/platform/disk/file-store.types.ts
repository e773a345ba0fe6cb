import type { NewFile } from './file-system.types';

/** It also takes what the browser itself holds, which then never passes the page's memory. */
export type NewStoredFile = NewFile & { writeBlob(content: Blob): Promise<void> };

/** A place in the browser that keeps the app's files. */
export type FileStore = {
  /** Nothing when there is no such file. */
  find(path: string): Promise<File | undefined>;
  sizeOf(path: string): Promise<number | undefined>;
  list(folder: string): Promise<{ name: string; size: number }[]>;
  /** What is written becomes the file when it is closed, and is gone when the page is left before. */
  create(path: string): Promise<NewStoredFile>;
  /** Takes the place of what was there. */
  move(from: string, to: string): Promise<void>;
  /** A folder goes with all that is in it. */
  remove(path: string): Promise<void>;
};
