import { type ComponentType, useCallback, useEffect, useState } from 'react';
import { lastUser } from '@/api/session/last-user';
import { growingPause, wait } from '@/platform/basics/clock';
// Notes the address at which the page was opened, before the navigator writes its own.
import '@/platform/system/links';
import { Entrance } from './Entrance';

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
const loadOnce = () => {
  whole ??= load();
  return whole;
};

/** Whoever has been here before wants their chats, and waits for nothing else. */
const isFirstVisit = lastUser.read().then(
  (id) => !id,
  () => false,
);
void isFirstVisit.then((isFirst) => void (isFirst || loadOnce()));

/** The browser loads the way in first. The app itself comes while somebody reads and types there. */
export function Root() {
  const [App, setApp] = useState<ComponentType>();
  const [isNew, setNew] = useState(false);
  const open = useCallback(async () => {
    const App = await loadOnce();
    setApp(() => App);
  }, []);
  useEffect(() => void isFirstVisit.then((isFirst) => (isFirst ? setNew(true) : open())), [open]);
  if (App) return <App />;
  return isNew && <Entrance loadApp={loadOnce} onEntered={open} />;
}

/** In a browser nothing has happened before the page. */
export const listenEarly = () => {};
