/*
 * Drives useSoundPlayer with a fake openSound that keeps each listener and sound, so the test can
 * report failures and watch for a pause from outside the hook.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { events } from '@/platform/basics/events';
import { NotNow } from '@/platform/basics/not-now';
import type { OpenSound, Sound, SoundListener } from '@/platform/media/sound.types';
import { useSoundPlayer } from './sound-player';

const opened: SoundListener[] = [];
const sounds: Sound[] = [];
const openSound: OpenSound = async (_address, listener) => {
  opened.push(listener);
  const sound = { play: async () => listener.onState('playing'), pause() {}, stop() {}, setSpeed() {}, close() {} };
  sounds.push(sound);
  return sound;
};
// vi.mock is hoisted above the constants, so the wrapper looks openSound up only when a sound is
// opened.
vi.mock('@/platform/media/sound', () => ({ openSound: (...given: Parameters<OpenSound>) => openSound(...given), readSound: vi.fn() }));

test('a sound that nothing could be heard of for now plays with the next press; one that can’t be read is broken', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const said: string[] = [];
  onTestFinished(events.on('toast', (text) => said.push(text)));
  // With a waveform given, toggle never calls readSound, whose mock returns no promise.
  const { result, act } = await renderHook(() => useSoundPlayer({}, 'https://media.example/note', { waveform: [1] }));
  await act(() => result.current.toggle());
  await act(() => opened.at(-1)?.onError(new NotNow('Is there a speaker?')));
  expect(said).toEqual(['Is there a speaker?']);
  expect(result.current).toMatchObject({ state: 'stopped', isBroken: false });
  await act(() => result.current.toggle());
  expect(result.current.state).toBe('playing');
  // The failure dropped the first sound, so the second press opened another: two listeners.
  expect(opened).toHaveLength(2);
  // A video begins, which is heard alone.
  const paused = vi.spyOn(sounds.at(-1) as Sound, 'pause');
  await act(() => events.emit('plays', 'video'));
  expect(paused).toHaveBeenCalledOnce();
  // The fake pause reports no state, so the player still counts as playing until this error stops
  // it.
  await act(() => opened.at(-1)?.onError(new Error('no sound at all')));
  expect(result.current).toMatchObject({ state: 'stopped', isBroken: true });
});
