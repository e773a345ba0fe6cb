import { appState } from '@/platform/app/app-state';
import { backgroundTime } from '@/platform/app/background-time';
import { stayInUse } from '@/platform/app/in-use';
import { clock, growingPause, wait } from '@/platform/basics/clock';
import { log } from '@/platform/basics/log';
import { network } from '@/platform/network/network';

const LOOKING_MS = 300;
const PAUSE_MS = 60_000;
const LONGEST_PAUSE_MS = 3_600_000;

/** What is under way when somebody puts the phone away still leaves, in the time that its system gives; the rest once there is a line. */
export function sendOutOfSight(countUnsent: () => Promise<number>) {
  let tries = 0;
  const isAway = () => appState.current() === 'background';

  async function finish() {
    const release = stayInUse();
    try {
      const end = clock.now() + backgroundTime.longestMs;
      while (isAway() && clock.now() < end && (await countUnsent())) await wait(LOOKING_MS);
    } finally {
      release();
    }
  }

  async function sendRest() {
    try {
      if (!(await countUnsent())) return;
      await finish();
      // Where there is a line, what is left waits for somebody else.
      if (isAway() && !network.isReachable() && (await countUnsent()))
        backgroundTime.onceOnline(sendRest, tries++ && growingPause(tries, PAUSE_MS, LONGEST_PAUSE_MS));
    } catch (failure) {
      log.warn('What is still to be sent leaves when the app is opened:', failure);
    }
  }

  appState.onChange((state) => {
    tries = 0;
    if (state === 'background' && backgroundTime.longestMs) void sendRest();
  });
}
