/** Lets the person save or send a file. Ends when they have decided, so the file may go then. */
export type ShareFile = (file: { path: string; name: string; mimeType: string; title: string }) => Promise<void>;
