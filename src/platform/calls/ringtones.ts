import { requireOptionalNativeModule } from 'expo';
import { log } from '../basics/log';
import { workQueue } from '../basics/work-queue';
import type { Ringtones } from './ringtones.types';

type CallRingtoneModule = { playOutgoingRingtone(): Promise<void>; stopRingtone(): Promise<void> };
const module = requireOptionalNativeModule<CallRingtoneModule>('CallRingtoneModule');

// A stop that comes while a ringtone is still starting ends it all the same.
const queue = workQueue();
let isPlaying = false;

const inTurn = (what: string, step: () => Promise<void>) =>
  void queue('ringtone', step).catch((failure) => log.error(`RingtoneService: Error ${what}:`, failure));

async function stop() {
  if (!isPlaying) return;
  await module?.stopRingtone();
  isPlaying = false;
}

export const ringtones: Ringtones = {
  play: (ringtone) =>
    inTurn(`playing ${ringtone} ringtone`, async () => {
      await stop();
      // Whoever is called hears the phone's own ringtone, from its call interface or notification.
      if (ringtone === 'incoming') return;
      await module?.playOutgoingRingtone();
      isPlaying = true;
    }),
  stop: () => inTurn('stopping all ringtones', stop),
};
