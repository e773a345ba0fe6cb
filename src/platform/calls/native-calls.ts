/*
 * Joins the app's calls to what the phone itself shows of them. On iOS that is the system's call
 * screen and the pushes that wake the app for a call, elsewhere a foreground service made of two
 * native modules. What the owner did before the scripts listened is kept outside them, so
 * listening also fetches that and hands it to the same handlers as live events. Which parts there
 * are is settled once, when the module loads.
 */
import { requireOptionalNativeModule } from 'expo';
import { AppRegistry, PermissionsAndroid, Platform } from 'react-native';
import RNCallKeep from 'react-native-callkeep';
import VoipPushNotification from 'react-native-voip-push-notification';
import { type TellsEvents, takeWhenever } from '../app/kept-by-android';
import { log } from '../basics/log';
import type { CallForegroundService, NativeCalls, PhoneCall, SystemCalls, VoipPushes } from './native-calls.types';

const isIos = process.env.EXPO_OS === 'ios';

type ForegroundModule = TellsEvents & {
  start(call: PhoneCall): Promise<void>;
  updateState(text: string): Promise<void>;
  stop(): Promise<void>;
  leaveLockScreen(): Promise<void>;
};
/** What was done with a call outside the app, as JSON texts. Each stays until it is cleared. */
type CallDataModule = Record<'getPendingCallData' | 'getPendingIncomingCall', () => Promise<string | null>> &
  Record<'clearPendingCallData' | 'clearPendingIncomingCall' | 'dismissCallNotificationFromJS', () => Promise<void>>;

/**
 * WebRTC has to be told when the system gives the sound to the app or takes it back, as it doesn't
 * open the session itself here.
 */
const handOver = (isOurs: boolean) =>
  import('@livekit/react-native-webrtc').then(({ RTCAudioSession }) =>
    isOurs ? RTCAudioSession.audioSessionDidActivate() : RTCAudioSession.audioSessionDidDeactivate(),
  );

/** It is set up before the scripts load, since a push may ring before. */
const system: SystemCalls = {
  handsOverSound: true,
  setup: async () => RNCallKeep.setAvailable(true),
  // With "generic" the system takes the caller's id neither for a phone number nor for a mail
  // address.
  displayIncomingCall: ({ callId, callerId, callerName, hasVideo }) =>
    RNCallKeep.displayIncomingCall(callId, callerId, callerName, 'generic', hasVideo),
  startCall: ({ callId, callerId, callerName, hasVideo }) => RNCallKeep.startCall(callId, callerId, callerName, 'generic', hasVideo),
  reportConnected: (callId) => RNCallKeep.reportConnectedOutgoingCallWithUUID(callId),
  endCall: (callId) => RNCallKeep.endCall(callId),
  setMuted: (callId, isMuted) => RNCallKeep.setMutedCall(callId, isMuted),
  listen({ answered, ended, muted, audio }) {
    // The app hears of the sound only after WebRTC has been told. When that fails, it is logged
    // and the app hears nothing.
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
    // An answer, an end or a sound activation from before the listeners is handed on in its order.
    // The list is cleared afterwards, so that a later listen doesn't answer the same call again.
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
    // Brings the token and the pushes that came before the scripts were there: without it, the
    // call that woke the app would be missed.
    VoipPushNotification.addEventListener('didLoadWithEvents', (events) => {
      for (const { name, data } of events ?? []) {
        if (name === VoipPushNotification.RNVoipPushRemoteNotificationsRegisteredEvent) token(data as string);
        if (name === VoipPushNotification.RNVoipPushRemoteNotificationReceivedEvent) push(data);
      }
    });
    return () => {
      // Removal goes by name and not by handler, so two who listen at once couldn't be told apart.
      for (const name of ['register', 'notification', 'didLoadWithEvents'] as const) VoipPushNotification.removeEventListener(name);
    };
  },
  handled: (callId) => VoipPushNotification.onVoipNotificationCompleted(callId),
};

function foregroundService(): CallForegroundService | undefined {
  const module = requireOptionalNativeModule<ForegroundModule>('CallForegroundService');
  const calls = requireOptionalNativeModule<CallDataModule>('CallDataModule');
  // Both modules are needed: with one of them alone there is no service at all.
  if (!module || !calls) return undefined;
  /** While nobody looks, Android lets timers run only as long as a task of the scripts does: this one lasts as long as the call. */
  let talk: Promise<void> | undefined;
  let endTalk = () => {};
  // The task looks at the promise when it starts. While there is none, it ends at once.
  AppRegistry.registerHeadlessTask('CallTask', () => async () => talk);

  return {
    start: (call) => module.start(call),
    dismiss: () => calls.dismissCallNotificationFromJS(),
    updateState(text) {
      // Only the first update of a call makes the promise, later ones just change the text. It is
      // made before the module is called, so a task that starts from then on finds it.
      talk ??= new Promise((done) => {
        endTalk = done;
      });
      return module.updateState(text);
    },
    stop() {
      // Forgotten first, so that the next call gets a promise of its own. A second stop resolves
      // the old one again, which does nothing.
      talk = undefined;
      endTalk();
      return module.stop();
    },
    leaveLockScreen: () => module.leaveLockScreen(),
    listen({ answered, declined, opened }) {
      // Android keeps this task running until the promise settles, so the handler can finish its
      // work with no screen open.
      AppRegistry.registerHeadlessTask('CallDeclined', () => async (call) => void (await declined(call)));
      // For "CallData" this reads getPendingCallData, then clears it with clearPendingCallData,
      // and only then handles the call. So a call is not handled again at the next look, even if
      // its handler fails. Where nothing is kept, nothing happens.
      const take = (kept: 'CallData' | 'IncomingCall', handle: (call: unknown) => unknown) => async () => {
        const call = await calls[`getPending${kept}`]();
        if (!call) return;
        await calls[`clearPending${kept}`]();
        handle(JSON.parse(call));
      };
      const stops = [
        takeWhenever(module, 'CallAnswered', take('CallData', answered)),
        takeWhenever(module, 'IncomingCallFromLockScreen', take('IncomingCall', opened)),
      ];
      return () => {
        for (const stop of stops) stop();
      };
    },
  };
}

/** Since Android 12 an app finds wireless headsets only with their owner's leave. */
async function allowHeadsets() {
  // The version is Android's API level, and 31 is Android 12. A refusal isn't an error and passes
  // without a word; only a request that fails is logged.
  if (Number(Platform.Version) < 31) return;
  await PermissionsAndroid.request('android.permission.BLUETOOTH_CONNECT').catch((failure) =>
    log.warn('[Audio] Headsets could not be asked for:', failure),
  );
}

/**
 * The service is made while this module loads, so the task that spans a call is registered before
 * anybody listens.
 */
export const nativeCalls: NativeCalls = isIos
  ? { system, voipPushes, ringInApp: false }
  : { allowHeadsets, foregroundService: foregroundService(), ringInApp: true };
