const { join, relative } = require('node:path');
const { getDefaultConfig } = require('expo/metro-config');
const { keepWhole } = require('./scripts/later-chunks');

const config = getDefaultConfig(__dirname);
config.resolver.assetExts.push('woff2');
keepWhole(join(__dirname, 'src/app/whole.ts'));

// These bundle for the web but throw as soon as the page loads, or are a heavy load for it: fail the build instead.
const phoneOnly =
  /^(@livekit\/react-native.*|react-native-(gesture-handler|keyboard-controller|reanimated|svg|worklets|quick-crypto|quick-base64|nitro-modules|callkeep|voip-push-notification|zip-archive|compressor)|@react-native-(documents|firebase)\/.*|@powersync\/react-native|@op-engineering\/op-sqlite|expo-(secure-store|file-system|media-library))(\/|$)/;
// What some packages make at every start of the page and no screen uses.
const madeForNobody = [
  /^\.\/abstract\/(frost|oprf|hash-to-curve)\.js$|\/db\/MultiDatabaseServer\.js$|^@journeyapps\/wa-sqlite|^\.\/benchmark\//,
  /\/pg-core\/(primary-keys|columns\/enum)\.js$|\/(useBlurhash|thumbhash|AnimatedSectionList|HeaderSearchBar\.js)$|^color$/,
  /^\.\/attachments\/\w+\.js$|^\.\/hooks\/(suspense\/|watched\/|streams\.js|useStatus\.js|useMMKV)/,
  /^\.\/_polyval\.js$/,
  /^\.\/(hydration|streamedQuery|HydrationBoundary|use(Suspense|Prefetch)\w+)\.js$/,
];
const oldIds = /^\.\/v(1|3|6|1ToV6|6ToV1)\.js$/;
config.resolver.resolveRequest = (context, name, platform) => {
  if (platform === 'web' && phoneOnly.test(name) && !context.originModulePath.includes('/node_modules/'))
    throw new Error(`${name} is for phones only: import it in a file that has a .web.ts twin (${context.originModulePath})`);
  if (platform !== 'web') return context.resolveRequest(context, name, platform);
  const isForNobody = madeForNobody.some((names) => names.test(name)) || (oldIds.test(name) && context.originModulePath.includes('/uuid/'));
  if (isForNobody) return { type: 'sourceFile', filePath: join(__dirname, 'scripts/unused-in-browsers.js') };
  // In one file instead of two dozen.
  return context.resolveRequest(context, name === '@zip.js/zip.js' ? '@zip.js/zip.js/index.min.js' : name, platform);
};

// Their values are written into the transformed files, which other builds would take from the cache.
config.cacheVersion = JSON.stringify(
  Object.entries(process.env)
    .filter(([name]) => name.startsWith('EXPO_PUBLIC_'))
    .sort(),
);

// For the flows on phones: modules are called by their files, so that a test can ask for one, and the worklets come in their plain form.
if (process.env.MIVRA_FOR_FLOWS) {
  const resolve = config.resolver.resolveRequest;
  config.resolver.resolveRequest = (context, name, platform) => {
    const isOfWorklets = name.startsWith('.') && context.originModulePath.includes('/node_modules/react-native-worklets/');
    return resolve(isOfWorklets ? { ...context, preferNativePlatform: false } : context, name, platform);
  };
  const numbers = config.serializer.createModuleIdFactory();
  config.serializer.createModuleIdFactory = () => (path, context) =>
    context?.platform === 'web' ? numbers(path, context) : relative(__dirname, path);
}

module.exports = config;
