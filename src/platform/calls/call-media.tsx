import {
  type AppleAudioConfiguration,
  AudioSession,
  RNE2EEManager,
  RNKeyProvider,
  registerGlobals,
  setupIOSAudioManagement,
  VideoView,
} from '@livekit/react-native';
import { once } from '../basics/once';
import type { CallMedia } from './call-media.types';

const isIos = process.env.EXPO_OS === 'ios';

/** An iPhone held to the ear, also while the own microphone is still shut. */
const AT_EAR: AppleAudioConfiguration = {
  audioMode: 'voiceChat',
  audioCategory: 'playAndRecord',
  audioCategoryOptions: ['allowBluetooth', 'mixWithOthers'],
};
/** Where Android lets a call be heard when the loudspeaker is off: whoever has a headset on wants it there. */
const QUIET_OUTPUTS = ['bluetooth', 'headset', 'earpiece'] as const;

export const callMedia: CallMedia = {
  prepare: once(() => {
    // With its own configuration the library begins on the loudspeaker.
    registerGlobals({ autoConfigureAudioSession: false });
    setupIOSAudioManagement(false, { recording: AT_EAR, playout: AT_EAR });
  }),
  async encryption(_livekit, key) {
    const keys = new RNKeyProvider({});
    await keys.setSharedKey(key);
    return { keys, encryption: { e2eeManager: new RNE2EEManager(keys, false) } };
  },
  waitsForPress: false,
  // The system plays what the room receives.
  play: () => () => {},
  audio: {
    canChoose: true,
    async start() {
      await AudioSession.configureAudio({
        android: { preferredOutputList: [...QUIET_OUTPUTS, 'speaker'], audioTypeOptions: { audioMode: 'inCommunication' } },
        ios: { defaultOutput: 'earpiece' },
      });
      await AudioSession.startAudioSession();
    },
    stop: () => AudioSession.stopAudioSession(),
    async choose(output) {
      if (isIos) return AudioSession.selectAudioOutput(output === 'speaker' ? 'force_speaker' : 'default');
      const found = await AudioSession.getAudioOutputs();
      await AudioSession.selectAudioOutput(output === 'speaker' ? output : (QUIET_OUTPUTS.find((one) => found.includes(one)) ?? output));
    },
  },
  microphone: { noiseSuppression: true, echoCancellation: true, autoGainControl: true },
  canFlipCamera: true,
  VideoView: ({ track, isMirrored, isAbove, style }) => (
    <VideoView videoTrack={track} mirror={isMirrored} zOrder={isAbove ? 1 : 0} objectFit="cover" style={style as object} />
  ),
};
