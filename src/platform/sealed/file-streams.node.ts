/*
 * Makes the hash and cipher streams from Node's crypto, without binding them to files.
 */
import { Buffer } from 'node:buffer';
import * as crypto from 'node:crypto';
import { streamsOf } from './file-cipher-openssl';

export const fileStreams = streamsOf({ ...crypto, Buffer });
