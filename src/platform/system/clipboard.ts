/*
 * Copies text; a failure is logged and doesn't reach the caller.
 */
import { setStringAsync } from 'expo-clipboard';
import { log } from '../basics/log';

export const copyText = (text: string) => setStringAsync(text).catch((failure) => log.warn('Failed to copy:', failure));
