// The same checks where the browser's own primitives do the work.
import '@/platform/crypto.test';
import './curve.test';
import './group-cipher.test';
import './signal/vectors.test';
