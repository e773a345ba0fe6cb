import { openAsBlob } from 'node:fs';
import { archivesOver } from './archive-zip';
import { fileSystem } from './file-system';

export const archives = archivesOver(fileSystem, (path) => openAsBlob(path));
