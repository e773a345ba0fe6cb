import type { ComponentType } from 'react';
import { LAST_USER } from '@/api/session/last-user';
import { growingPause, wait } from '@/platform/basics/clock';
import { vault } from '@/platform/storage/vault';

async function load(): Promise<ComponentType> {
  for (let failures = 0; ; failures++) {
    try {
      return (await import('./whole')).App;
    } catch {
      // The line is down.
      await wait(growingPause(failures, 1000, 30_000));
    }
  }
}

let whole: Promise<ComponentType> | undefined;
/** All of the app but the way in. */
export const loadApp = () => {
  whole ??= load();
  return whole;
};

function hasNoMark() {
  try {
    return !localStorage.getItem(LAST_USER);
  } catch {
    // The app says what is wrong with this browser.
    return false;
  }
}
export const isFirstVisit = hasNoMark();

// Whoever has been here before wants their chats: these come while the first scripts still run, and so does the session.
if (!isFirstVisit) {
  void loadApp();
  void vault.read('').catch(() => {});
}
