/*
 * Hands pushes to one receiver, whether the app is in front or not, if a Firebase app is set up.
 */
import { getApps } from '@react-native-firebase/app';
import { getMessaging, onMessage, type RemoteMessage, setBackgroundMessageHandler } from '@react-native-firebase/messaging';
import { log } from './log';
import type { PushMessages } from './push-messages.types';

function isAvailable() {
  try {
    return getApps().length > 0;
  } catch {
    return false;
  }
}

export const pushMessages: PushMessages = {
  isAvailable,
  listen(receive) {
    if (!isAvailable()) return;
    // The caught failure lets the promise resolve, so Firebase's background handler ends normally
    // even when a push couldn't be handled.
    const take = ({ data, messageId }: RemoteMessage) =>
      receive(data ?? {}, messageId).catch((failure) => log.error('[Push] A push is left:', failure));
    setBackgroundMessageHandler(getMessaging(), take);
    onMessage(getMessaging(), take);
  },
};
