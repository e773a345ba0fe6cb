import type { OnShare } from '../disk/file-system.types';

/** A request's body, in the form that the platform's HTTP client sends piece by piece. */
export type UploadBody = { data: unknown; size: number; discard(): Promise<void> };

/** Makes a body of a file in base64 with texts around it. The file is never whole in memory, which couldn't hold the text of a large one. */
export type MakeUploadBody = (before: string, path: string, after: string, onProgress?: OnShare) => Promise<UploadBody>;
