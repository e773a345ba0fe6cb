import { beforeEach, expect, it, vi } from 'vitest';
import type { ChatMedia } from '@/chat/chat-message';
import { clock } from '@/platform/basics/clock';
import { fileSystem } from '@/platform/disk/file-system';
import type { StartRecording } from '@/platform/media/sound.types';
import { waveformOf } from '@/platform/media/waveform';
import { LONGEST_S, VoiceRecorder } from './voice-recorder';

const microphone = vi.hoisted(() => ({ isOn: false, heard: (_seconds: number) => {}, lost() {}, opens: Promise.resolve() }));
const startRecording: StartRecording = async (path, { onProgress, onLost }) => {
  await microphone.opens;
  Object.assign(microphone, { isOn: true, heard: onProgress, lost: onLost });
  const end = async () => {
    microphone.isOn = false;
  };
  return {
    pause() {},
    resume() {},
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

let notes: ChatMedia[];
let recorder: VoiceRecorder;
beforeEach(() => {
  notes = [];
  recorder = new VoiceRecorder({ onProgress: () => {}, onComplete: (note) => notes.push(note), onFailure: () => {} });
});

it('gives the note with its length, type and shape, once, however often it is stopped', async () => {
  const now = vi.spyOn(clock, 'now').mockReturnValue(1_000_000);
  expect(await Promise.all([recorder.start(), recorder.start()])).toEqual([true, false]);
  now.mockReturnValue(1_065_400);
  await Promise.all([recorder.stop(), recorder.stop()]);
  expect(notes).toHaveLength(1);
  expect(notes[0]).toMatchObject({ type: 'audio/mp4', size: 7, status: 'pending', metadata: { duration: 65, waveform: [1] } });
  expect([notes[0]?.name, microphone.isOn]).toEqual([`${notes[0]?.id}.m4a`, false]);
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
  await recorder.stop();
  expect([await starting, microphone.isOn, notes.length]).toEqual([false, false, 2]);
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
