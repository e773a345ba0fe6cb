import { createAudioPlayer, RecordingPresets, setAudioModeAsync } from 'expo-audio';
import AudioModule from 'expo-audio/build/AudioModule';
import { createRecordingOptions } from 'expo-audio/build/utils/options';
import { pathOfFile, uriOf } from '../disk/file-address';
import { fileSystem } from '../disk/file-system';
import { isOutOfRoom } from '../disk/no-room';
import type { OpenSound, ReadSound, SoundState, StartRecording } from './sound.types';
import { levelOf, waveformOf } from './waveform';

const PROGRESS_MS = 50;

export const startRecording: StartRecording = async (path, { onProgress, onLost }) => {
  await setAudioModeAsync({ allowsRecording: true, playsInSilentMode: true });
  const options = { ...RecordingPresets.HIGH_QUALITY, numberOfChannels: 1, isMeteringEnabled: true };
  // iOS makes the recorder at once, and refuses one without a sample rate.
  const recorder = new AudioModule.AudioRecorder(createRecordingOptions(options));
  await recorder.prepareToRecordAsync();
  recorder.record();
  const levels: number[] = [];
  let isPaused = false;
  const timer = setInterval(() => {
    const { isRecording, durationMillis, metering } = recorder.getStatus();
    if (isPaused) return;
    if (!isRecording) {
      if (levels.length) onLost();
      return;
    }
    const level = levelOf(metering);
    levels.push(level);
    onProgress(durationMillis / 1000, level);
  }, PROGRESS_MS);

  const end = async () => {
    clearInterval(timer);
    await recorder.stop();
    const { uri } = recorder;
    recorder.release();
    await setAudioModeAsync({ allowsRecording: false });
    if (!uri) throw new Error('The recorder left no file.');
    return pathOfFile(uri);
  };
  return {
    pause() {
      recorder.pause();
      isPaused = true;
    },
    resume() {
      recorder.record();
      isPaused = false;
    },
    cancel: async () => fileSystem.remove(await end()),
    async stop() {
      const [recorded, target] = [await end(), `${path}.m4a`];
      const moved = fileSystem.move(recorded, target).then(() => target);
      // On a full phone the note stays where the recorder has left it.
      const kept = await moved.catch((failure) => (isOutOfRoom(failure) ? recorded : Promise.reject(failure)));
      return { path: kept, mimeType: 'audio/m4a', waveform: waveformOf(levels) };
    },
  };
};

const MOST_SILENT_MS = 5000;

/** Phones tell how loud a sound is only while it is played. */
export const readSound: ReadSound = async (path) => {
  const player = createAudioPlayer({ uri: uriOf(path) }, { updateInterval: PROGRESS_MS });
  try {
    const duration = await new Promise<number>((done, failed) => {
      setTimeout(() => done(0), MOST_SILENT_MS);
      player.addListener('playbackStatusUpdate', ({ duration, error }) => {
        if (error) failed(new Error(error));
        else if (duration > 0) done(duration);
      });
    });
    return { duration, waveform: [] };
  } finally {
    player.remove();
  }
};

export const openSound: OpenSound = async (address, { onState, onProgress, onError }) => {
  await setAudioModeAsync({ playsInSilentMode: true });
  const player = createAudioPlayer({ uri: address }, { updateInterval: PROGRESS_MS });
  let state: SoundState = 'stopped';
  const become = (next: SoundState) => {
    if (next !== state) onState(next);
    state = next;
  };
  const stop = () => {
    player.pause();
    void player.seekTo(0);
    become('stopped');
  };
  const subscription = player.addListener('playbackStatusUpdate', ({ currentTime, duration, didJustFinish, error, playbackState }) => {
    if (error || playbackState === 'failed') return onError(new Error(error || 'This sound cannot be played here.'));
    onProgress(currentTime, duration);
    if (didJustFinish) stop();
  });
  return {
    async play() {
      player.play();
      become('playing');
    },
    pause() {
      player.pause();
      become('paused');
    },
    stop,
    setSpeed: (speed) => player.setPlaybackRate(speed, 'high'),
    close() {
      subscription.remove();
      player.remove();
    },
  };
};
