import { requireOptionalNativeModule } from 'expo';
import { appState } from '../app/app-state';
import { log } from '../basics/log';
import { workQueue } from '../basics/work-queue';
import type { Ringtone, Ringtones } from './ringtones.types';

type CallRingtoneModule = { playOutgoingRingtone(): Promise<void>; playIncomingRingtone(): Promise<void>; stopRingtone(): Promise<void> };
const module = requireOptionalNativeModule<CallRingtoneModule>('CallRingtoneModule');

// A stop that comes while a ringtone is still starting ends it all the same.
const queue = workQueue();
let isPlaying = false;
let ignoreState = () => {};

const inTurn = (what: string, step: () => Promise<void>) =>
  void queue('ringtone', step).catch((failure) => log.error(`RingtoneService: Error ${what}:`, failure));

async function stop() {
  if (!isPlaying) return;
  await module?.stopRingtone();
  isPlaying = false;
}

const begin = (ringtone: Ringtone) =>
  inTurn(`playing ${ringtone} ringtone`, async () => {
    await stop();
    // While nobody looks at the app, the notification of the call rings.
    if (ringtone === 'incoming' && appState.current() !== 'active') return;
    await (ringtone === 'incoming' ? module?.playIncomingRingtone() : module?.playOutgoingRingtone());
    isPlaying = true;
  });

export const ringtones: Ringtones = {
  play(ringtone) {
    ignoreState();
    ignoreState = ringtone === 'incoming' ? appState.onChange(() => begin(ringtone)) : () => {};
    begin(ringtone);
  },
  stop() {
    ignoreState();
    inTurn('stopping all ringtones', stop);
  },
};
