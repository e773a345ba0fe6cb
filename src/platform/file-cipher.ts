import QuickCrypto from 'react-native-quick-crypto';
import type { OpenSsl } from './crypto-openssl';
import { fileCipherOver } from './file-cipher-openssl';
import { fileSystem } from './file-system';

export const fileCipher = fileCipherOver(QuickCrypto as unknown as OpenSsl, fileSystem);
