export type CloudFileStat = { size?: number; createdMs?: number; modifiedMs?: number };

/**
 * The app's own space in a person's cloud drive. Cloud paths have "/" between folders, "" is the root; local ones name working files.
 * Every call fails by throwing, for a missing file with "not found" in the message.
 */
export type CloudDrive = {
  isAvailable(): Promise<boolean>;
  exists(path: string): Promise<boolean>;
  stat(path: string): Promise<CloudFileStat>;
  /** the names of what lies in the folder */
  list(folder: string): Promise<string[]>;
  createFolder(folder: string): Promise<void>;
  /**
   * Ends when the file is in the cloud. When it fails, what lay there before lies there still. Where that takes long, `proceed` is called
   * now and then, and calls it off by throwing.
   */
  upload(path: string, localPath: string, mimeType: string, proceed?: () => void): Promise<void>;
  download(path: string, localPath: string): Promise<void>;
  remove(path: string): Promise<void>;
  setOptions(options: { scope: 'application-data'; accessToken?: string }): void;
};

/** Signs in with the Google account of the device. A missing credential is an answer, not a failure. */
export type GoogleSignIn = {
  /** May ask the person to update the system's services; rejects when there are none. */
  hasPlayServices(): Promise<void>;
  signInSilently(): Promise<'success' | 'no-saved-credential'>;
  /** Shows the account chooser. */
  signIn(): Promise<'success' | 'cancelled'>;
  /** Whether a failed silent sign-in means that the person has to choose an account. */
  isSignInRequired(failure: unknown): boolean;
  accessToken(): Promise<string>;
};

export type Cloud = {
  provider: 'icloud' | 'google-drive' | 'server';
  /** how the person gets to their drive: through Google, the system's own account, their session here, or without a step of ours */
  signIn: 'google' | 'system' | 'session' | 'none';
  google: GoogleSignIn;
  openDrive(): CloudDrive;
};
