import { NativeModules } from 'react-native';
import { log } from './log';
import type { Ringtones } from './ringtones.types';
import { workQueue } from './work-queue';

type Module = { playOutgoingRingtone(): Promise<void>; playIncomingRingtone(): Promise<void>; stopRingtone(): Promise<void> };
const module = NativeModules.CallRingtoneModule as Module | undefined;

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
      // Android's notification of a ringing call has its own sound.
      if (ringtone === 'incoming' && process.env.EXPO_OS === 'android') return;
      await (ringtone === 'outgoing' ? module?.playOutgoingRingtone() : module?.playIncomingRingtone());
      isPlaying = true;
    }),
  stop: () => inTurn('stopping all ringtones', stop),
};
