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

/** Files that the gallery and other apps know too. Nothing fails; where the system can't tell, there is no answer. */
export type MediaStorage = {
  /** Lets the gallery know of a file. */
  scanMediaFile(path: string, mimeType: string): Promise<void>;
  /** Whether an address of another app's file can still be opened. */
  validateContentUri(address: string): Promise<boolean | undefined>;
  resolveBookmark(bookmark: string): Promise<{ exists: boolean; path: string } | undefined>;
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

/** The app's own module for the folders that people see in their gallery and their files. An older installation may lack any of it. */
export type MediaStorageModule = Partial<{
  getStorageInfo(): Promise<MediaStorageInfo>;
  scanMediaFile(path: string, mimeType: string): Promise<void>;
  validateContentUri(address: string): Promise<boolean>;
  resolveBookmark(bookmark: string): Promise<{ exists: boolean; path: string } | null>;
}>;
