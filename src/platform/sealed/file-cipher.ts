/*
 * Builds the file cipher from QuickCrypto, which the cast presents as the OpenSSL interface that
 * streamsOf expects.
 */
import QuickCrypto from 'react-native-quick-crypto';
import type { OpenSsl } from '../crypto/crypto-openssl';
import { fileSystem } from '../disk/file-system';
import { streamsOf } from './file-cipher-openssl';
import { fileCipherOver } from './file-cipher-streams';

export const fileCipher = fileCipherOver(streamsOf(QuickCrypto as unknown as OpenSsl), fileSystem);
