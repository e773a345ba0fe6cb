import { Linking } from 'react-native';
import { log } from '../basics/log';

/** Opens a page where the person browses, or a letter where they write them. Other addresses could start something on the device. */
export function openWebsite(url: string) {
  if (/^(https?:\/\/|mailto:)/i.test(url)) Linking.openURL(url).catch((failure) => log.warn('An address could not be opened:', failure));
}
