// The same checks where the browser's own primitives do the work.
import '@/platform/crypto/crypto.test';
import './curve.test';
import './groups/group-cipher.test';
import './signal/vectors.test';
