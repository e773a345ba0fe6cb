/** A phone that scans somebody's code opens the app: the codes lead to the server that the build talks to. */
module.exports = function withAddLinks(config) {
  const { hostname: host } = new URL(process.env.EXPO_PUBLIC_SERVER_URL || 'http://localhost:4600');
  const opensAddLinks = {
    action: 'VIEW',
    autoVerify: true,
    // The app takes them in either form, and on any port.
    data: ['https', 'http'].map((scheme) => ({ scheme, host, pathPrefix: '/add/' })),
    category: ['BROWSABLE', 'DEFAULT'],
  };
  return {
    ...config,
    android: { ...config.android, intentFilters: [...(config.android?.intentFilters ?? []), opensAddLinks] },
    ios: { ...config.ios, associatedDomains: [...(config.ios?.associatedDomains ?? []), `applinks:${host}`] },
  };
};
