/*
 * Makes the archives for Node, where openAsBlob gives the Blob for a path.
 */
import { openAsBlob } from 'node:fs';
import { fileSystem } from '../disk/file-system';
import { archivesOver } from './archive-zip';

export const archives = archivesOver(fileSystem, (path) => openAsBlob(path));
