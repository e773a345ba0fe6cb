import { setStringAsync } from 'expo-clipboard';
import { log } from './log';

export const copyText = (text: string) => setStringAsync(text).catch((failure) => log.warn('Failed to copy:', failure));
