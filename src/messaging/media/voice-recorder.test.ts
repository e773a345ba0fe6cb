import { beforeEach, expect, it, vi } from 'vitest';
import { clock } from '@/platform/basics/clock';
import { fileSystem } from '@/platform/disk/file-system';
import type { StartRecording } from '@/platform/media/sound.types';
import { waveformOf } from '@/platform/media/waveform';
import { LONGEST_S, type RecordingResult, VoiceRecorder } from './voice-recorder';

const microphone = vi.hoisted(() => ({
  isOn: false,
  isPaused: false,
  heard: (_seconds: number) => {},
  lost() {},
  opens: Promise.resolve(),
}));
const startRecording: StartRecording = async (path, { onProgress, onLost }) => {
  await microphone.opens;
  Object.assign(microphone, { isOn: true, heard: onProgress, lost: onLost });
  const end = async () => {
    microphone.isOn = false;
  };
  return {
    pause() {
      microphone.isPaused = true;
    },
    resume() {
      microphone.isPaused = false;
    },
    cancel: end,
    async stop() {
      await end();
      const file = await fileSystem.create(`${path}.m4a`);
      await file.write(new Uint8Array(7));
      await file.close();
      return { path: `${path}.m4a`, mimeType: 'audio/mp4', waveform: [1] };
    },
  };
};
vi.mock('@/platform/media/sound', () => ({ startRecording: (...input: Parameters<StartRecording>) => startRecording(...input) }));

let notes: RecordingResult[];
let recorder: VoiceRecorder;
beforeEach(() => {
  notes = [];
  recorder = new VoiceRecorder({ onProgress: () => {}, onSession: () => {}, onComplete: (note) => notes.push(note), onFailure: () => {} });
});

it('gives the note with its length, type and shape, once, however often it is stopped', async () => {
  const now = vi.spyOn(clock, 'now').mockReturnValue(1_000_000);
  const [first, second] = await Promise.allSettled([recorder.start(), recorder.start()]);
  expect([first.status, second.status]).toEqual(['fulfilled', 'rejected']);
  now.mockReturnValue(1_065_400);
  const [note] = await Promise.all([recorder.stop(), recorder.stop().catch(() => {}), recorder.finish()]);
  const name = `${note.mediaId}.m4a`;
  expect(note).toMatchObject({ originalName: name, mimeType: 'audio/mp4', size: 7, duration: 65, waveform: [1] });
  expect([microphone.isOn, notes]).toEqual([false, []]);
});

it('pauses and goes on, each once, and leaves nothing of a note that is called off', async () => {
  await expect(recorder.cancel()).rejects.toThrow('No active recording session to cancel.');
  await recorder.start();
  expect(() => recorder.resume()).toThrow('Recording is not paused.');
  recorder.pause();
  expect(microphone.isPaused).toBe(true);
  expect(() => recorder.pause()).toThrow('Recording is already paused.');
  recorder.resume();
  expect(microphone.isPaused).toBe(false);
  await recorder.cancel();
  await expect(recorder.stop()).rejects.toThrow('No active recording session.');
  expect([microphone.isOn, notes]).toEqual([false, []]);
});

it('keeps a note that has become too long or has lost its microphone, and hears nobody who left before the microphone was on', async () => {
  await recorder.start();
  microphone.heard(LONGEST_S - 1);
  expect(microphone.isOn).toBe(true);
  microphone.heard(LONGEST_S);
  await vi.waitFor(() => expect(notes).toHaveLength(1));
  await recorder.start();
  microphone.lost();
  await vi.waitFor(() => expect(notes).toHaveLength(2));

  const starting = recorder.start();
  recorder.leave();
  expect([await starting, microphone.isOn, notes.length]).toEqual([undefined, false, 2]);
  expect([await recorder.start(), microphone.isOn]).toEqual([undefined, false]);
});

it.each([
  [[], []],
  [[0, 0], []],
  [
    [0.1, 0.2],
    [0.5, 1],
  ],
  [Array.from({ length: 100 }, (_, at) => at + 1), Array.from({ length: 50 }, (_, at) => ((at + 1) * 2) / 100)],
])('what was measured is thinned to 50 samples at most', (levels, samples) => expect(waveformOf(levels)).toEqual(samples));
