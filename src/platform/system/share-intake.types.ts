/**
 * The app's own Android module for what other apps share: a text, or the JSON list of the files that were shared, with the words that
 * came with them. It keeps each until it is cleared, and emits "Android-ShareReceived" when one comes while the app runs.
 */
export type ShareDataModule = {
  getPendingShareData(): Promise<string[] | null>;
  clearPendingShareData(): Promise<void>;
};

export type ShareIntake = {
  /** Where copies of shared files lie until they are taken over: nothing that a share names elsewhere is touched. Empty where there are none. */
  folder: string;
  /** Gives each share once, those from before the start included. Gives back the function that ends the listening. */
  onShare(listener: (payload: string) => void): () => void;
  /** Takes what is there by now. */
  checkPendingNow(): Promise<void>;
};
