import { Buffer } from 'node:buffer';
import * as crypto from 'node:crypto';
import { fileCipherOver } from './file-cipher-openssl';
import { fileSystem } from './file-system';

export const fileCipher = fileCipherOver({ ...crypto, Buffer }, fileSystem);
