import { parseUrl } from './parse-url';
import { readSetting } from './read-setting';

/** On only when the build names a value that isn't blank. */
export const isSet = (value: string | undefined) => (value ?? '').trim().length > 0;

/** What a build or an installation can be told. Metro puts the EXPO_PUBLIC_ values into the bundle, so each is named in full. */
export const settings = {
  applicationId: 'app.mivra',
  /** the server, without a slash at its end */
  serverUrl: (process.env.EXPO_PUBLIC_SERVER_URL || readSetting('mivra-server') || 'http://localhost:4600').replace(/\/+$/, ''),
  /** the sync service, when the server names none; empty: the server's host on port 8443 */
  syncUrl: process.env.EXPO_PUBLIC_SYNC_URL ?? '',
  graphqlUrl: process.env.EXPO_PUBLIC_GRAPHQL_URL || readSetting('mivra-graphql') || '',
  /** where the server's files are, without a slash at its end */
  mediaUrl: (process.env.EXPO_PUBLIC_MEDIA_URL || readSetting('mivra-media') || '').replace(/\/+$/, ''),
  /** reads other websites for a page in a browser, which can't; empty: links have no previews there */
  siteReaderUrl: process.env.EXPO_PUBLIC_SITE_READER_URL || readSetting('mivra-site-reader') || '',
  /** tells what people call a place, in Nominatim's protocol */
  geocoderUrl: (process.env.EXPO_PUBLIC_GEOCODER_URL || readSetting('mivra-geocoder') || '').replace(/\/+$/, ''),
  /** the address of a map's picture, with {latitude}, {longitude}, {zoom}, {width} and {height} in it */
  mapPictureUrl: process.env.EXPO_PUBLIC_MAP_PICTURE_URL || readSetting('mivra-map-picture') || '',
  /** a page that shows a place on a map, where there is no app for it */
  mapPageUrl: process.env.EXPO_PUBLIC_MAP_PAGE_URL || readSetting('mivra-map-page') || 'https://www.openstreetmap.org/',
  /** a service for GIFs in Tenor's protocol, and the key that it wants */
  gifUrl: (process.env.EXPO_PUBLIC_GIF_URL || readSetting('mivra-gifs') || '').replace(/\/+$/, ''),
  /** where that service's GIFs lie when they aren't at the same address; several stand with blanks between them */
  gifFilesUrl: process.env.EXPO_PUBLIC_GIF_FILES_URL || readSetting('mivra-gif-files') || '',
  gifKey: process.env.EXPO_PUBLIC_GIF_KEY || readSetting('mivra-gif-key') || '',
};

/** From here alone anything is loaded unasked that somebody else has named: any other site would hear who reads it, and when. */
export function isFromOwnServices(address: string): boolean {
  // What names no site by itself could still lead to one from the page that shows it.
  // With a backslash before an "@" it leads an iPhone to another host than browsers.
  const origin = address.includes('\\') ? undefined : parseUrl(address)?.origin;
  const own = [settings.mediaUrl, settings.gifUrl, ...settings.gifFilesUrl.split(/\s+/)];
  return origin !== undefined && own.some((service) => parseUrl(service)?.origin === origin);
}

/** The address, if a view may load it: messages from before may name other sites. */
export const loadable = (address: string) => (!/^https?:/i.test(address) || isFromOwnServices(address) ? address : '');

export const apiUrl = () => `${settings.serverUrl}/api`;

export const syncUrl = () => {
  if (settings.syncUrl) return settings.syncUrl;
  return `https://${new URL(settings.serverUrl).hostname}:8443`;
};
