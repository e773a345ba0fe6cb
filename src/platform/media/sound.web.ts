import { pathOfFile } from '../files/file-address';
import { fileAt, writeBlob } from '../files/file-system.web';
import type { OpenSound, SoundState, StartRecording } from './sound.types';
import { waveformOf } from './waveform';

const PROGRESS_MS = 50;
/** Phones play the first kind; browsers that can't write it write the second. */
const KINDS = [
  { mimeType: 'audio/mp4', extension: 'm4a' },
  { mimeType: 'audio/webm', extension: 'weba' },
];

/** How loud the microphone is just now, from 0 to 1. */
function meter(stream: MediaStream) {
  const context = new AudioContext();
  const analyser = context.createAnalyser();
  context.createMediaStreamSource(stream).connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  return {
    level() {
      analyser.getFloatTimeDomainData(samples);
      return Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length);
    },
    close: () => void context.close(),
  };
}

export const startRecording: StartRecording = async (path, { onProgress, onLost }) => {
  const kind = KINDS.find(({ mimeType }) => MediaRecorder.isTypeSupported(mimeType));
  if (!kind) throw new Error('This browser cannot record sound.');
  const stream = await navigator.mediaDevices.getUserMedia({ audio: { channelCount: 1 } });
  const microphone = meter(stream);
  const recorder = new MediaRecorder(stream, { mimeType: kind.mimeType });
  const pieces: Blob[] = [];
  const levels: number[] = [];
  recorder.ondataavailable = ({ data }) => pieces.push(data);
  recorder.start(1000);
  for (const track of stream.getTracks()) track.onended = onLost;
  const startedAt = performance.now();
  const timer = setInterval(() => {
    if (recorder.state !== 'recording') return;
    levels.push(microphone.level());
    // A tab in the background counts slowly.
    onProgress((performance.now() - startedAt) / 1000);
  }, PROGRESS_MS);

  const end = async () => {
    clearInterval(timer);
    if (recorder.state !== 'inactive') {
      const ended = new Promise((done) => {
        recorder.onstop = done;
      });
      recorder.stop();
      await ended;
    }
    microphone.close();
    for (const track of stream.getTracks()) track.stop();
  };
  return {
    cancel: end,
    async stop() {
      await end();
      const target = `${path}.${kind.extension}`;
      await writeBlob(target, new Blob(pieces));
      return { path: target, mimeType: kind.mimeType, waveform: waveformOf(levels) };
    },
  };
};

export const openSound: OpenSound = async (address, { onState, onProgress, onError }) => {
  const file = address.startsWith('file://') ? URL.createObjectURL(await fileAt(pathOfFile(address))) : undefined;
  const audio = new Audio(file ?? address);
  let state: SoundState = 'stopped';
  const become = (next: SoundState) => {
    if (next !== state) onState(next);
    state = next;
  };
  const tell = () => onProgress(audio.currentTime, Number.isFinite(audio.duration) ? audio.duration : 0);
  const timer = setInterval(() => state === 'playing' && tell(), PROGRESS_MS);
  const stop = () => {
    audio.pause();
    audio.currentTime = 0;
    become('stopped');
    tell();
  };
  audio.onended = stop;
  audio.onloadedmetadata = tell;
  audio.onerror = () => onError(new Error(audio.error?.message || 'This sound cannot be played here.'));
  return {
    async play() {
      await audio.play();
      become('playing');
    },
    pause() {
      audio.pause();
      become('paused');
    },
    stop,
    setSpeed(speed) {
      audio.playbackRate = speed;
    },
    close() {
      clearInterval(timer);
      audio.onerror = null;
      audio.pause();
      audio.removeAttribute('src');
      if (file) URL.revokeObjectURL(file);
    },
  };
};
