import { fromByteArray, toByteArray } from 'react-native-quick-base64';
import type { Bytes } from './crypto.types';

/** Standard base64 with padding. */
export const toBase64 = (bytes: Uint8Array): string => fromByteArray(bytes);
export const fromBase64 = (text: string): Bytes => toByteArray(text) as Bytes;
