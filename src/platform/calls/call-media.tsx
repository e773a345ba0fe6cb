import { AudioSession, RNE2EEManager, RNKeyProvider, registerGlobals, VideoView } from '@livekit/react-native';
import { once } from '../basics/once';
import type { CallMedia } from './call-media.types';

const isIos = process.env.EXPO_OS === 'ios';

export const callMedia: CallMedia = {
  prepare: once(() => registerGlobals()),
  async encryption(_livekit, key) {
    const keys = new RNKeyProvider({});
    await keys.setSharedKey(key);
    return { keys, encryption: { e2eeManager: new RNE2EEManager(keys, false) } };
  },
  // The system plays what the room receives.
  play: () => () => {},
  audio: {
    canChoose: true,
    async start() {
      await AudioSession.configureAudio({
        android: { preferredOutputList: ['earpiece', 'speaker'], audioTypeOptions: { audioMode: 'inCommunication' } },
        ios: { defaultOutput: 'earpiece' },
      });
      await AudioSession.startAudioSession();
    },
    stop: () => AudioSession.stopAudioSession(),
    choose: (output) => AudioSession.selectAudioOutput(isIos ? (output === 'speaker' ? 'force_speaker' : 'default') : output),
  },
  microphone: { noiseSuppression: true, echoCancellation: true, autoGainControl: true },
  canFlipCamera: true,
  VideoView: ({ track, isMirrored, isAbove, style }) => (
    <VideoView videoTrack={track} mirror={isMirrored} zOrder={isAbove ? 1 : 0} objectFit="cover" style={style as object} />
  ),
};
