/*
 * Makes the browser's archives by giving archivesOver the file system and the web module's own
 * `fileAt`.
 */
import { archivesOver } from './archive-zip';
import { fileSystem } from './file-system';
import { fileAt } from './file-system.web';

export const archives = archivesOver(fileSystem, fileAt);
