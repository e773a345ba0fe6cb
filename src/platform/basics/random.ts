import { getRandomValues } from 'expo-crypto';

// React Native defines no global crypto, which uuid and the curve library need.
globalThis.crypto ??= { getRandomValues } as Crypto;
