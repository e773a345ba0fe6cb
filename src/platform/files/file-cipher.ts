import QuickCrypto from 'react-native-quick-crypto';
import type { OpenSsl } from '../crypto/crypto-openssl';
import { streamsOf } from './file-cipher-openssl';
import { fileCipherOver } from './file-cipher-streams';
import { fileSystem } from './file-system';

export const fileCipher = fileCipherOver(streamsOf(QuickCrypto as unknown as OpenSsl), fileSystem);
