import type { Host } from './host';

/** Firebase's native side, set up when the build named its files. Its events have a sign of their own before their names. */
export const firebaseModules = (host: Host) => ({
  NativeRNFBTurboApp: {
    getConstants: () => ({
      FIREBASE_RAW_JSON: '{}',
      NATIVE_FIREBASE_APPS: host.start.hasPushes
        ? [{ appConfig: { name: '[DEFAULT]' }, options: { apiKey: 'k', appId: 'a', messagingSenderId: '1', projectId: 'mivra' } }]
        : [],
    }),
    eventsNotifyReady() {},
    eventsAddListener() {},
    eventsRemoveListener() {},
    addListener() {},
    removeListeners() {},
  },
  NativeRNFBTurboMessaging: {
    getConstants: () => ({ isAutoInitEnabled: true, isRegisteredForRemoteNotifications: true }),
    getInitialNotification: async () => (host.start.pressed ? { data: host.start.pressed } : null),
    getToken: async () => host.pushToken,
    hasPermission: async () => 1,
    requestPermission: async () => 1,
    signalBackgroundMessageHandlerSet() {},
    completeNotificationProcessing: () => host.note('push taken'),
  },
});
