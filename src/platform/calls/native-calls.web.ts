import type { NativeCalls } from './native-calls.types';

export const nativeCalls: NativeCalls = { ringInApp: true };
