type Document = { path: string; name: string; mimeType: string };

export type DocumentWindow = { show(content: Blob): void; close(): void };

/** Files that leave the app for others on the device. The name is what the person sees. */
export type Documents = {
  /** When the system refuses to open a file, it may have moved: another copy of it may open. */
  mayHaveMoved: boolean;
  /**
   * Where a press opens a window and nothing else does, the file's own opens at once, before the file is here. Whoever has asked for it
   * gives it to `open`, or closes it.
   */
  windowFor(document: Omit<Document, 'path'>): DocumentWindow | undefined;
  /** Shows it in an app that can, or in its window. Fails when there is none. */
  open(document: Document, window?: DocumentWindow): Promise<void>;
  /**
   * Puts a copy where the person finds it, under a name that is free there. Gives the place; nothing when the system asked the person and
   * says itself what becomes of it.
   */
  save(document: Document): Promise<string | undefined>;
};
