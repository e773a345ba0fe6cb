import { requireOptionalNativeModule } from 'expo';
import { appState } from '../app/app-state';
import { log } from '../basics/log';
import { workQueue } from '../basics/work-queue';
import type { Ringtones } from './ringtone-service.types';

type CallRingtoneModule = { playOutgoingRingtone(): Promise<void>; playIncomingRingtone(): Promise<void>; stopRingtone(): Promise<void> };
const module = requireOptionalNativeModule<CallRingtoneModule>('CallRingtoneModule');

const COMPLAINTS = {
  outgoing: { play: 'RingtoneService: Error playing outgoing ringtone:', stop: 'RingtoneService: Error stopping outgoing ringtone:' },
  incoming: { play: 'RingtoneService: Error playing incoming ringtone:', stop: 'RingtoneService: Error stopping incoming ringtone:' },
};
type Ringtone = keyof typeof COMPLAINTS;

// A stop that comes while a ringtone is still starting ends it all the same.
const queue = workQueue();
let isPlaying = false;
/** whose turn it is */
let last: Ringtone | undefined;
let ignoreState = () => {};

const inTurn = (complaint: string, step: () => Promise<void>) =>
  void queue('ringtone', step).catch((failure) => log.error(complaint, failure));

async function silence() {
  if (!isPlaying) return;
  await module?.stopRingtone();
  isPlaying = false;
}

const begin = (ringtone: Ringtone) =>
  inTurn(COMPLAINTS[ringtone].play, async () => {
    await silence();
    // While nobody looks at the app, the notification of the call rings.
    if (ringtone === 'incoming' && appState.current() !== 'active') return;
    await (ringtone === 'incoming' ? module?.playIncomingRingtone() : module?.playOutgoingRingtone());
    isPlaying = true;
  });

function play(ringtone: Ringtone) {
  ignoreState();
  last = ringtone;
  ignoreState = ringtone === 'incoming' ? appState.onChange(() => begin(ringtone)) : () => {};
  begin(ringtone);
}

function stop(ringtone: Ringtone) {
  if (last !== ringtone) return;
  ignoreState();
  inTurn(COMPLAINTS[ringtone].stop, silence);
}

export const RingtoneService: Ringtones = {
  playOutgoingRingtone: () => play('outgoing'),
  playIncomingRingtone: () => play('incoming'),
  stopOutgoingRingtone: () => stop('outgoing'),
  stopIncomingRingtone: () => stop('incoming'),
};
