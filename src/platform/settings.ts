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
};

export const apiUrl = () => `${settings.serverUrl}/api`;

export const syncUrl = () => {
  if (settings.syncUrl) return settings.syncUrl;
  return `https://${new URL(settings.serverUrl).hostname}:8443`;
};
