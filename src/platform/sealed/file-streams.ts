import QuickCrypto from 'react-native-quick-crypto';
import type { OpenSsl } from '../crypto/crypto-openssl';
import { streamsOf } from './file-cipher-openssl';

/** AES-256-GCM for files that are too large for the memory. */
export const fileStreams = streamsOf(QuickCrypto as unknown as OpenSsl);
