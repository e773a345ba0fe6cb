import QuickCrypto from 'react-native-quick-crypto';
import { type OpenSsl, primitivesOver } from './crypto-openssl';

// Its types come from another Buffer package; the calls are Node's own.
export const { primitives, asyncPrimitives } = primitivesOver(QuickCrypto as unknown as OpenSsl);
