import { loadAsync } from 'expo-font';
import { log } from '@/platform/basics/log';
import { fontFiles } from './font-files';

/** Starts as soon as this module is loaded, so that the fonts load while the rest of the app starts. Resolves also when they fail. */
export const fontsSettled = loadAsync(fontFiles).catch((failure) => log.warn('The fonts could not be loaded:', failure));
