/*
 * Builds the file cipher for Node. Buffer is added by hand, since node:crypto doesn't export it.
 */
import { Buffer } from 'node:buffer';
import * as crypto from 'node:crypto';
import { fileSystem } from '../disk/file-system';
import { streamsOf } from './file-cipher-openssl';
import { fileCipherOver } from './file-cipher-streams';

export const fileCipher = fileCipherOver(streamsOf({ ...crypto, Buffer }), fileSystem);
