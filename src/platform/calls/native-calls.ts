import { requireOptionalNativeModule } from 'expo';
import { PermissionsAndroid, Platform } from 'react-native';
import RNCallKeep from 'react-native-callkeep';
import VoipPushNotification from 'react-native-voip-push-notification';
import { log } from '../basics/log';
import { settings } from '../basics/settings';
import type { CallForegroundService, NativeCalls, PhoneCall, SystemCalls, VoipPushes } from './native-calls.types';

const isIos = process.env.EXPO_OS === 'ios';

type Subscription = { remove(): void };
type ForegroundModule = Pick<CallForegroundService, 'start' | 'stop' | 'updateState' | 'leaveLockScreen'> & {
  /** JSON texts of what was done while nobody listened */
  takeEarlierEvents(): { name: string; call: string }[];
  addListener(name: string, listener: (event: { call: string }) => void): Subscription;
};
const foregroundModule = isIos ? null : requireOptionalNativeModule<ForegroundModule>('CallForegroundService');

const ANDROID = {
  alertTitle: 'Permissions Required',
  alertDescription: 'This app needs access to your phone accounts to make and receive calls.',
  cancelButton: 'Cancel',
  okButton: 'OK',
  imageName: 'ic_launcher',
  additionalPermissions: [],
  selfManaged: true,
  foregroundService: {
    channelId: `${settings.applicationId}.calls`,
    channelName: 'Mivra Calls',
    notificationTitle: 'Call in progress',
    notificationIcon: 'ic_launcher',
  },
};

const handOver = (isOurs: boolean) =>
  import('@livekit/react-native-webrtc').then(({ RTCAudioSession }) =>
    isOurs ? RTCAudioSession.audioSessionDidActivate() : RTCAudioSession.audioSessionDidDeactivate(),
  );

/** iOS has its side set up before the scripts load, since a push may ring before. */
const system: SystemCalls = {
  handsOverSound: isIos,
  async setup() {
    if (!isIos) {
      await RNCallKeep.setup({ ios: { appName: 'Mivra' }, android: ANDROID });
      if (!(await RNCallKeep.hasPhoneAccount())) log.warn('CallKeepService: The phone has no account for calls yet');
      await RNCallKeep.checkPhoneAccountEnabled();
    }
    RNCallKeep.setAvailable(true);
  },
  displayIncomingCall: ({ callId, callerId, callerName, hasVideo }) =>
    RNCallKeep.displayIncomingCall(callId, callerId, callerName, 'generic', hasVideo),
  startCall({ callId, callerId, callerName, hasVideo }) {
    // Android's would take the sound over, from the speaker button and from headsets, or ignore the call for want of permissions.
    if (isIos) RNCallKeep.startCall(callId, callerId, callerName, 'generic', hasVideo);
  },
  reportConnected: (callId) => (isIos ? RNCallKeep.reportConnectedOutgoingCallWithUUID(callId) : RNCallKeep.setCurrentCallActive(callId)),
  endCall: (callId) => RNCallKeep.endCall(callId),
  setMuted: (callId, isMuted) => RNCallKeep.setMutedCall(callId, isMuted),
  listen({ answered, ended, muted, audio }) {
    const audioIs = (isOurs: boolean) => () =>
      void handOver(isOurs).then(
        () => audio(isOurs),
        (failure) => log.error('[Audio] The system sound is not handed over:', failure),
      );
    const listeners = [
      RNCallKeep.addEventListener('answerCall', ({ callUUID }) => answered(callUUID)),
      RNCallKeep.addEventListener('endCall', ({ callUUID }) => ended(callUUID)),
      RNCallKeep.addEventListener('didPerformSetMutedCallAction', (event) => muted(event.callUUID, event.muted)),
      RNCallKeep.addEventListener('didActivateAudioSession', audioIs(true)),
      RNCallKeep.addEventListener('didDeactivateAudioSession', audioIs(false)),
    ];
    if (isIos)
      void RNCallKeep.getInitialEvents().then(
        (events) => {
          for (const { name, data } of events ?? []) {
            if (name === 'RNCallKeepPerformAnswerCallAction') answered(data.callUUID);
            if (name === 'RNCallKeepPerformEndCallAction') ended(data.callUUID);
            if (name === 'RNCallKeepDidActivateAudioSession') audioIs(true)();
          }
          RNCallKeep.clearInitialEvents();
        },
        (failure) => log.error('CallKeepService: Error checking initial events:', failure),
      );
    return () => {
      for (const listener of listeners) listener.remove();
    };
  },
};

const voipPushes: VoipPushes = {
  listen({ token, push }) {
    VoipPushNotification.addEventListener('register', token);
    VoipPushNotification.addEventListener('notification', push);
    VoipPushNotification.addEventListener('didLoadWithEvents', (events) => {
      for (const { name, data } of events ?? []) {
        if (name === VoipPushNotification.RNVoipPushRemoteNotificationsRegisteredEvent) token(data as string);
        if (name === VoipPushNotification.RNVoipPushRemoteNotificationReceivedEvent) push(data);
      }
    });
    return () => {
      for (const name of ['register', 'notification', 'didLoadWithEvents'] as const) VoipPushNotification.removeEventListener(name);
    };
  },
  handled: (callId) => VoipPushNotification.onVoipNotificationCompleted(callId),
};

const overForeground = (module: ForegroundModule): CallForegroundService => ({
  start: (call: PhoneCall) => module.start(call),
  stop: () => module.stop(),
  updateState: (text) => module.updateState(text),
  leaveLockScreen: () => module.leaveLockScreen(),
  listen({ answered, declined, opened }) {
    const handlers: Record<string, (data: unknown) => void> = {
      CallAnswered: answered,
      CallDeclined: declined,
      IncomingCallFromLockScreen: opened,
    };
    const listeners = Object.entries(handlers).map(([name, handle]) => module.addListener(name, ({ call }) => handle(JSON.parse(call))));
    for (const { name, call } of module.takeEarlierEvents()) handlers[name]?.(JSON.parse(call));
    return () => {
      for (const listener of listeners) listener.remove();
    };
  },
});

/** Since Android 12 an app finds wireless headsets only with their owner's leave. */
async function allowHeadsets() {
  if (Platform.OS !== 'android' || Platform.Version < 31) return;
  await PermissionsAndroid.request('android.permission.BLUETOOTH_CONNECT').catch((failure) =>
    log.warn('[Audio] Headsets could not be asked for:', failure),
  );
}

export const nativeCalls: NativeCalls = {
  allowHeadsets,
  system,
  voipPushes: isIos ? voipPushes : undefined,
  foregroundService: foregroundModule ? overForeground(foregroundModule) : undefined,
  ringInApp: !isIos,
};
