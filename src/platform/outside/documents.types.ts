type Document = { path: string; name: string; mimeType: string };

/** Files that leave the app for others on the device. The name is what the person sees. */
export type Documents = {
  /** When the system refuses to open a file, it may have moved: another copy of it may open. */
  mayHaveMoved: boolean;
  /** Shows it in an app that can. Fails when there is none. */
  open(document: Document): Promise<void>;
  /**
   * Puts a copy where the person finds it, under a name that is free there. Gives the place; nothing when the system asked the person and
   * says itself what becomes of it.
   */
  save(document: Document): Promise<string | undefined>;
};
