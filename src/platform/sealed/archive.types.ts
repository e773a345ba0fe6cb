/** Zip files. Paths are those of the file system. */
export type Archives = {
  /** Makes an archive of these files, each under its name. */
  pack(archive: string, files: { name: string; path: string }[], options?: { isCompressed: boolean }): Promise<void>;
  /** Takes out the files with these names and no others. Gives the names that it found at the top of the archive. */
  unpack(archive: string, files: { name: string; path: string }[]): Promise<string[]>;
};
