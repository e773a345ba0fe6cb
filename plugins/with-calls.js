const { withInfoPlist } = require('expo/config-plugins');

/** Lets an iPhone ring and talk while nobody looks at the app. */
module.exports = (config) =>
  withInfoPlist(config, (change) => {
    const modes = change.modResults.UIBackgroundModes ?? [];
    change.modResults.UIBackgroundModes = [...new Set([...modes, 'voip', 'audio', 'remote-notification'])];
    return change;
  });
