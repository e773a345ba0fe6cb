import { useFonts } from 'expo-font';
import { useEffect, useState } from 'react';
import { GestureHandlerRootView } from 'react-native-gesture-handler';
import { initialWindowMetrics, SafeAreaProvider } from 'react-native-safe-area-context';
import { settleOwedClearing } from '@/api/personal-data';
import { getPowerSyncInstance } from '@/data/power-sync-manager';
import { log } from '@/platform/log';
import { startAnew } from '@/platform/start-anew';
import { AppLoader } from '@/ui/components/AppLoader';
import { Blank } from '@/ui/components/Blank';
import { Guard } from '@/ui/components/Guard';
import { type FontConfig, FontProvider, ThemeContext } from '@/ui/design';
import { AppThemeContext } from '@/ui/design/theme/app-theme';
import { fontFiles } from '@/ui/design/typography/font-files';
import { AppContent, hideLaunchScreen } from './AppContent';
import { devInstallDetector } from './install-check';

const FONTS: FontConfig = { regular: 'Quelt-Regular', medium: 'Quelt-Medium', bold: 'Quelt-Bold', regularItalic: 'Quelt-Regular' };

/** What has to be cleared before anybody's session is read: leftovers of an earlier installation and of an interrupted sign-out. */
async function checkInstallation() {
  try {
    if (await devInstallDetector.isNewInstall()) await devInstallDetector.handleNewInstall();
  } catch (failure) {
    log.error('[App] Error checking new install:', failure);
  }
  await settleOwedClearing().catch((failure) => log.error('[App] Clearing is still owed:', failure));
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
  const [isChecked, setChecked] = useState(false);
  const [hasFonts, fontFailure] = useFonts(fontFiles);

  useEffect(() => {
    let isMounted = true;
    checkInstallation().finally(() => isMounted && setChecked(true));
    return () => {
      isMounted = false;
    };
  }, []);

  return (
    <SafeAreaProvider initialMetrics={initialWindowMetrics}>
      <GestureHandlerRootView style={{ flex: 1 }}>
        <ThemeContext>
          <AppThemeContext>
            <FontProvider fonts={FONTS}>
              {isChecked && (hasFonts || fontFailure) ? (
                <Guard what="screen" instead={<Interrupted />}>
                  <AppContent powerSyncInstance={instance} />
                </Guard>
              ) : (
                <AppLoader status="Initializing..." showProgress={false} />
              )}
            </FontProvider>
          </AppThemeContext>
        </ThemeContext>
      </GestureHandlerRootView>
    </SafeAreaProvider>
  );
}
