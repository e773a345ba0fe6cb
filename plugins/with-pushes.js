const { dirname, join } = require('node:path');

// Its whole plugin wants the files of both systems, or none of them can be built.
const firebase = dirname(require.resolve('@react-native-firebase/app/package.json'));
const { withFirebaseAppDelegate, withIosDisableSPM } = require(join(firebase, 'plugin/build/ios'));

/**
 * Pushes come through Firebase. GOOGLE_SERVICES_JSON and GOOGLE_SERVICE_INFO_PLIST name the files in which it says for which app; without
 * them nothing is set up, and the app works without pushes. Its pods are linked in any case, and as Swift packages they can't be static.
 */
module.exports = function withPushes(config) {
  const { GOOGLE_SERVICES_JSON, GOOGLE_SERVICE_INFO_PLIST } = process.env;
  const named = {
    ...config,
    android: { ...config.android, googleServicesFile: GOOGLE_SERVICES_JSON || undefined },
    ios: { ...config.ios, googleServicesFile: GOOGLE_SERVICE_INFO_PLIST || undefined },
  };
  const linked = withIosDisableSPM(named, { ios: { disableSPM: true } });
  return GOOGLE_SERVICE_INFO_PLIST ? withFirebaseAppDelegate(linked) : linked;
};
