import { Buffer } from 'node:buffer';
import * as crypto from 'node:crypto';
import { primitivesOver } from './crypto-openssl';

export const { primitives, asyncPrimitives } = primitivesOver({ ...crypto, Buffer });
