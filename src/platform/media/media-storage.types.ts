/** Folders by absolute paths without a scheme. */
export type MediaStoragePaths = {
  senderPaths: { images: string; thumbnails: string; videos: string; audio: string; files: string };
  receiverPaths: { images: string; videos: string; audio: string; documents: string };
};

/** What is known of a file besides its address. */
export type FileHints = { bookmarkData?: unknown; hasPersistentPermission?: unknown; isProcessed?: unknown; isOwn: boolean };

/** Where sent and received media lie. */
export type MediaStorage = {
  getStoragePaths(): Promise<MediaStoragePaths>;
  /** Lets the gallery know of a file. Never fails. */
  scanMediaFile(path: string, mimeType: string): Promise<void>;
  /** Under which address a file can be had now: an update may have moved the app's folders. Nothing when it is gone. */
  findFile(address: string, hints: FileHints): Promise<string | undefined>;
};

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
  /** Whether an address of another app's file can still be opened. */
  validateContentUri(address: string): Promise<boolean>;
  resolveBookmark(bookmark: string): Promise<{ exists: boolean; path: string } | null>;
}>;
