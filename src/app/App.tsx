import { useEffect, useState } from 'react';
import { resumeLogout } from '@/api/session/end-session';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { hideLaunchScreen } from '@/platform/app/launch-screen';
import { startAnew } from '@/platform/app/start-anew';
import { log } from '@/platform/basics/log';
import { AppLoader } from '@/ui/components/waiting/AppLoader';
import { Blank } from '@/ui/components/waiting/Blank';
import { Guard } from '@/ui/components/waiting/Guard';
import { fontsSettled } from '@/ui/design/typography/load-fonts';
import { AppContent } from './AppContent';
import { Frame } from './Frame';
import { devInstallDetector } from './install-check';

/** What has to be cleared before anybody's session is read: leftovers of an earlier installation and of an interrupted sign-out. */
async function checkInstallation() {
  try {
    if (await devInstallDetector.isNewInstall()) await devInstallDetector.handleNewInstall();
  } catch (failure) {
    log.error('[App] Error checking new install:', failure);
  }
  await resumeLogout().catch((failure) => log.error('[App] An interrupted sign-out could not go on:', failure));
}

function Interrupted() {
  useEffect(hideLaunchScreen, []);
  return (
    <Blank
      glyph="bubble-left-and-bubble-right"
      title="Mivra was interrupted"
      text="Something couldn’t be shown. Your messages are all here."
      action="Back to the chats"
      onAction={startAnew}
    />
  );
}

export function App() {
  const [instance] = useState(getPowerSyncInstance);
  const [isReady, setReady] = useState(false);

  useEffect(() => {
    let isMounted = true;
    Promise.all([checkInstallation(), fontsSettled]).finally(() => isMounted && setReady(true));
    return () => {
      isMounted = false;
    };
  }, []);

  return (
    <Frame>
      {isReady ? (
        <Guard what="screen" instead={<Interrupted />}>
          <AppContent powerSyncInstance={instance} />
        </Guard>
      ) : (
        <AppLoader status="Initializing..." showProgress={false} />
      )}
    </Frame>
  );
}
