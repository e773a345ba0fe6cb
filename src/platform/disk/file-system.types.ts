import type { Bytes } from '../crypto/crypto.types';

/** Told how much of a file is done, from 0 to 1. */
export type OnShare = (share: number) => void;

/** Bytes that stand in place of those that are there. */
export type Change = { at: number; bytes: Bytes };

/** A file that is being read, most often from its beginning to its end. */
export type OpenedFile = {
  size: number;
  /** The next bytes, at most so many; none at the end. They may be put `into` memory that the reader has used before. */
  read(most: number, into?: Bytes): Promise<Bytes>;
  /** Goes on reading from there. */
  seek(at: number): Promise<void>;
  close(): Promise<void>;
};

/** A file that is being written. Whoever made it closes or discards it. */
export type NewFile = {
  /** Adds bytes at the end. */
  write(bytes: Bytes): Promise<void>;
  /** Writes over what stands at a place. Nothing may be added afterwards. */
  overwrite(at: number, bytes: Bytes): Promise<void>;
  close(): Promise<void>;
  discard(): Promise<void>;
};

/** Files by absolute paths without a scheme. */
export type FileSystem = {
  folders: {
    /** lasts, and is part of the device's backups */
    documents: string;
    library: string;
    /** The system may empty it. */
    caches: string;
    temporary: string;
  };
  /** How many bytes more the device takes. */
  freeSpace(): Promise<number>;
  /** In bytes; nothing when there is no such file. */
  sizeOf(path: string): Promise<number | undefined>;
  /** The files in a folder, without its folders. A missing folder is empty. */
  list(folder: string): Promise<{ name: string; size: number }[]>;
  open(path: string): Promise<OpenedFile>;
  /** Begins a new file in place of the one that is there. Its folder is made when it is missing. */
  create(path: string): Promise<NewFile>;
  /** The source may also be an address that a picker gave. */
  copy(from: string, to: string, onProgress?: OnShare, changes?: Change[]): Promise<void>;
  move(from: string, to: string): Promise<void>;
  /** A file or a folder with all that is in it. A missing one is no failure. */
  remove(path: string): Promise<void>;
};
