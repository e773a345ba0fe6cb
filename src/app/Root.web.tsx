import { type ComponentType, useCallback, useEffect, useState } from 'react';
// Notes the address at which the page was opened, before the navigator writes its own.
import '@/platform/system/links';
import { Entrance } from './Entrance';
import { isFirstVisit, loadApp } from './load-app.web';

// A browser would show a dropped file in place of the app.
for (const name of ['dragover', 'drop'] as const)
  window.addEventListener(name, (event) => event.dataTransfer?.types.includes('Files') && event.preventDefault());

/** The browser loads the way in first. For whoever needs it the app itself comes while they read and type there. */
export function Root() {
  const [App, setApp] = useState<ComponentType>();
  const open = useCallback(async () => {
    const App = await loadApp();
    setApp(() => App);
  }, []);
  useEffect(() => {
    if (!isFirstVisit) void open();
  }, [open]);
  if (App) return <App />;
  return isFirstVisit && <Entrance loadApp={loadApp} onEntered={open} />;
}

/** In a browser nothing has happened before the page. */
export const listenEarly = () => {};
