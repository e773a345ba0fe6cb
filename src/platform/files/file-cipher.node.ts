import { Buffer } from 'node:buffer';
import * as crypto from 'node:crypto';
import { streamsOf } from './file-cipher-openssl';
import { fileCipherOver } from './file-cipher-streams';
import { fileSystem } from './file-system';

export const fileCipher = fileCipherOver(streamsOf({ ...crypto, Buffer }), fileSystem);
