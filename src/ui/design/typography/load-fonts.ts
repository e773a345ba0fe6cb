import { loadAsync } from 'expo-font';
import { log } from '@/platform/basics/log';
import { fontFiles } from './font-files';

/** Begins before most of the app's code runs, so that the files come over the line meanwhile. Ends also when they don't come. */
export const fontsSettled = loadAsync(fontFiles).catch((failure) => log.warn('The fonts could not be loaded:', failure));
