import { useEffect, useRef, useState } from 'react';
import { events } from '@/platform/basics/events';
import { log } from '@/platform/basics/log';
import { NotNow } from '@/platform/basics/not-now';
import { isLocalAddress, pathOfFile } from '@/platform/disk/file-address';
import { openSound, readSound } from '@/platform/media/sound';
import type { Sound, SoundState } from '@/platform/media/sound.types';

const SPEEDS = [1, 1.5, 2];

/** What its sender says of a sound. */
type About = { duration?: unknown; waveform?: unknown };
const samplesOf = (value: unknown): number[] =>
  Array.isArray(value) && value.every((sample) => typeof sample === 'number') ? value : NO_SAMPLES;
const NO_SAMPLES: number[] = [];

/** Holds the sound that started last: its next one ends it. */
export type SoundSlot = { current?: { stop(): void } };

/**
 * Plays one file, which is opened with the first press. Presses are carried out one after the other, and a second one while the first
 * is under way does nothing.
 */
export function useSoundPlayer(slot: SoundSlot, address: string | undefined, { duration, waveform }: About = {}) {
  const [state, setState] = useState<SoundState>('stopped');
  const [progress, setProgress] = useState({ position: 0, length: 0 });
  const [speed, setSpeed] = useState(1);
  const [isBroken, setBroken] = useState(false);
  const [ownShape, setOwnShape] = useState(NO_SAMPLES);
  const told = samplesOf(waveform);
  const sound = useRef<Promise<Sound>>(undefined);
  const isBusy = useRef(false);

  useEffect(() => {
    setBroken(false);
    setOwnShape(NO_SAMPLES);
    return () => {
      sound.current?.then((opened) => opened.close()).catch(() => {});
      sound.current = undefined;
      setState('stopped');
    };
  }, [address]);

  useEffect(() => {
    if (state !== 'playing') return;
    const pause = () => void sound.current?.then((opened) => opened.pause());
    const stops = [events.on('listens', pause), events.on('callRings', pause), events.on('plays', (what) => what === 'video' && pause())];
    return () => {
      for (const stop of stops) stop();
    };
  }, [state]);

  const fail = (text: string, failure: unknown) => {
    log.error(text, failure);
    // The next press opens it anew.
    const end = (opened: Sound) => {
      if (slot.current === opened) slot.current = undefined;
      opened.close();
    };
    void sound.current?.then(end).catch(() => {});
    sound.current = undefined;
    if (failure instanceof NotNow) events.emit('toast', failure.message);
    else setBroken(true);
    setState('stopped');
    setProgress({ position: 0, length: 0 });
  };

  const toggle = async () => {
    if (!address || isBusy.current) return;
    isBusy.current = true;
    if (!sound.current && !told.length && isLocalAddress(address))
      readSound(pathOfFile(address)).then(
        (read) => setOwnShape(read.waveform),
        (failure) => log.warn('The sound keeps its shape to itself:', failure),
      );
    let opening: Promise<Sound> | undefined;
    try {
      opening = sound.current ??= openSound(address, {
        onState: setState,
        onProgress: (position, length) => setProgress({ position, length }),
        onError: (failure) => fail('MessageBoxWaveformPlayer: Waveform error:', failure),
      });
      const opened = await opening;
      opened.setSpeed(speed);
      if (state === 'playing') return opened.pause();
      if (slot.current !== opened) slot.current?.stop();
      slot.current = opened;
      events.emit('plays', 'sound');
      await opened.play();
    } catch (failure) {
      // The sound was closed or replaced while it began to play: that is no failure.
      if (sound.current !== opening) return;
      fail('MessageBoxWaveformPlayer: Play/Pause error:', failure);
    } finally {
      isBusy.current = false;
    }
  };

  const length = progress.length || Number(duration) || 0;
  return {
    state,
    speed,
    length,
    /** how loud it is from its beginning to its end, from 0 to 1 each */
    waveform: told.length ? told : ownShape,
    isBroken,
    /** how much of it has been heard, from 0 to 1 */
    played: length ? Math.min(1, progress.position / length) : 0,
    toggle,
    nextSpeed() {
      const next = SPEEDS[(SPEEDS.indexOf(speed) + 1) % SPEEDS.length] ?? 1;
      setSpeed(next);
      void sound.current?.then((opened) => opened.setSpeed(next)).catch(() => {});
    },
  };
}
