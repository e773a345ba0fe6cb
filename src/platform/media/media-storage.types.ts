/** Folders by absolute paths without a scheme. */
export type MediaStoragePaths = {
  senderPaths: { images: string; thumbnails: string; videos: string; audio: string; files: string };
  receiverPaths: { images: string; videos: string; audio: string; documents: string };
};

/** Where sent and received media lie. */
export type MediaPaths = {
  getStoragePaths(): Promise<MediaStoragePaths>;
  /** For who can't wait; nothing before somebody has asked. */
  getCachedStoragePaths(): MediaStoragePaths | undefined;
};

export type MediaKind = 'image' | 'video' | 'audio' | 'document';

/** Files that the gallery and other apps know too. */
export type MediaStorage = {
  /** Moves a received file to where people find it, in place of an earlier one of that name. Gives its path there. */
  saveToMediaFolder(address: string, name: string, kind: MediaKind): Promise<string>;
  getStorageInfo(): Promise<MediaStorageInfo>;
  /** Lets the gallery know of a file. Never fails. */
  scanMediaFile(path: string, mimeType: string): Promise<void>;
  /** Whether an address of another app's file can still be opened. Never fails. */
  validateContentUri(address: string): Promise<boolean>;
  /** Where an iPhone's file is now that was kept by a bookmark; nothing where the system can't tell. */
  resolveBookmark(bookmark: string): Promise<{ exists: boolean; path: string } | undefined>;
  /** Of an iPhone's file. @public */
  createBookmark(path: string): Promise<string | undefined>;
  /** Lets the app open another app's file after its next start, too. @public */
  takePersistableUriPermission(address: string): Promise<string>;
  /** Whether there is a folder that people find. @public */
  checkDirectoryExists(): Promise<boolean>;
  /** Where files of a kind lie before they are sent. Documents are called "file" here. @public */
  getMediaFolderPath(kind: string): Promise<string | undefined>;
};

export type LocalMedia = {
  url?: string | null;
  metadata?: { bookmarkData?: unknown; hasPersistentPermission?: unknown; isProcessed?: unknown } | null;
};
/** Under which address a file can be had now: an update may have moved the app's folders. */
export type CheckLocalFile = (item: LocalMedia, isOwn?: boolean) => Promise<{ exists: boolean; path?: string }>;

/** What the app's own module reports. A folder for what was sent may be missing. */
export type MediaStorageInfo = {
  imagesPath: string;
  imagesSentPath?: string;
  videosPath: string;
  videosSentPath?: string;
  audioPath: string;
  audioSentPath?: string;
  documentsMediaPath: string;
  documentsSentPath?: string;
};

/** The app's own module for the folders that people see in their gallery and their files. Each system has some of it. */
export type MediaStorageModule = Partial<
  Omit<MediaStorage, 'saveToMediaFolder' | 'getMediaFolderPath'> & {
    saveToAndroidMediaFolder: MediaStorage['saveToMediaFolder'];
    saveToiOSMediaFolder: MediaStorage['saveToMediaFolder'];
  }
>;
