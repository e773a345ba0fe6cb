/*
 * Connects the app to Firebase messaging: incoming pushes, pressed notifications, the token and
 * the permission to notify. Pushes go to the one `receive` function, while the address in a
 * pressed notification is emitted as an event, or fetched once through `launchAddress` when the
 * press started the app. Both the token and the permission request on iOS go through `register`
 * first.
 */
import { getApps } from '@react-native-firebase/app';
import {
  AuthorizationStatus,
  getInitialNotification,
  getMessaging,
  getToken,
  hasPermission,
  isDeviceRegisteredForRemoteMessages,
  onMessage,
  onNotificationOpenedApp,
  onTokenRefresh,
  type RemoteMessage,
  registerDeviceForRemoteMessages,
  requestPermission,
  setBackgroundMessageHandler,
} from '@react-native-firebase/messaging';
import { PermissionsAndroid, Platform } from 'react-native';
import { events } from '../basics/events';
import { log } from '../basics/log';
import type { PushMessages } from './push-messages.types';

function isAvailable() {
  try {
    // A throw from the library counts as no service, so callers get a plain yes or no.
    return getApps().length > 0;
  } catch {
    return false;
  }
}

const isIos = Platform.OS === 'ios';

const addressIn = (pressed: RemoteMessage | null) => (typeof pressed?.data?.url === 'string' ? pressed.data.url : undefined);

async function register(asker: string, when = '') {
  // Nothing to do on Android, or when iOS has registered the device already. A failure below is
  // logged and not thrown, so callers go on after it.
  if (!isIos || isDeviceRegisteredForRemoteMessages(getMessaging())) return;
  await registerDeviceForRemoteMessages(getMessaging()).catch((failure) =>
    log.error(`[${asker}] iOS registerDeviceForRemoteMessages failed${when}:`, failure),
  );
}

async function mayNotify(asks: boolean): Promise<boolean | undefined> {
  // An iPhone is told of messages by pushes alone: without them there is nothing to allow.
  if (isIos && !isAvailable()) return undefined;
  if (asks) await register('useNotificationPermission');
  const { POST_NOTIFICATIONS } = PermissionsAndroid.PERMISSIONS;
  // Android's own dialog comes up when `asks` is true; a mere check leaves `answer` undefined.
  const answer = asks && !isIos && POST_NOTIFICATIONS ? await PermissionsAndroid.request(POST_NOTIFICATIONS) : undefined;
  // Without Firebase, Android's answer is all there is: undefined if nobody was asked, otherwise
  // whether it was granted.
  if (!isAvailable()) return answer && answer === PermissionsAndroid.RESULTS.GRANTED;
  const status = await (asks ? requestPermission : hasPermission)(getMessaging());
  return status === AuthorizationStatus.AUTHORIZED || status === AuthorizationStatus.PROVISIONAL;
}

export const pushMessages: PushMessages = {
  isAvailable,
  listen(receive) {
    if (!isAvailable()) return;
    // A failing `receive` ends in the log, so the promise given to the background handler still
    // resolves.
    const take = ({ data, messageId }: RemoteMessage) =>
      receive(data ?? {}, messageId).catch((failure) => log.error('[Push] A push is left:', failure));
    setBackgroundMessageHandler(getMessaging(), take);
    onMessage(getMessaging(), take);
    onNotificationOpenedApp(getMessaging(), (pressed) => {
      const address = addressIn(pressed);
      if (address) events.emit('backgroundNotificationNavigation', address);
    });
  },
  launchAddress: async () => (isAvailable() ? addressIn(await getInitialNotification(getMessaging())) : undefined),
  async token() {
    await register('useFcmToken');
    // The person is asked only if the silent check didn't find a permission. The result is not
    // used: after a refusal the token is fetched all the same.
    const allow = async () => isIos && !(await mayNotify(false)) && (await mayNotify(true));
    await allow().catch((failure) => log.error('[useFcmToken] iOS permission check/request failed:', failure));
    return getToken(getMessaging());
  },
  tokenTries: isIos ? 4 : 2,
  onToken: (listener) =>
    onTokenRefresh(getMessaging(), async (token) => {
      await register('useFcmToken', ' during refresh');
      listener(token);
    }),
  hasOneToken: !isIos,
  mayNotify,
};
