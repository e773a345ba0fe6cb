const { getDefaultConfig } = require('expo/metro-config');

const config = getDefaultConfig(__dirname);

// These bundle for the web but throw as soon as the page loads: fail the build instead.
const phoneOnly =
  /^(@livekit\/react-native.*|react-native-(quick-crypto|quick-base64|nitro-modules|callkeep|voip-push-notification|zip-archive|compressor)|@react-native-(documents|firebase)\/.*|@powersync\/react-native|@op-engineering\/op-sqlite|expo-(secure-store|file-system|media-library))(\/|$)/;
config.resolver.resolveRequest = (context, name, platform) => {
  if (platform === 'web' && phoneOnly.test(name) && !context.originModulePath.includes('/node_modules/'))
    throw new Error(`${name} is for phones only: import it in a file that has a .web.ts twin (${context.originModulePath})`);
  return context.resolveRequest(context, name, platform);
};

// Their values are written into the transformed files, which other builds would take from the cache.
config.cacheVersion = JSON.stringify(
  Object.entries(process.env)
    .filter(([name]) => name.startsWith('EXPO_PUBLIC_'))
    .sort(),
);

module.exports = config;
