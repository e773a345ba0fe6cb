import { PortalHost, PortalProvider } from '@gorhom/portal';
import { PowerSyncContext } from '@powersync/react';
import { DefaultTheme, NavigationContainer } from '@react-navigation/native';
import { QueryClientProvider } from '@tanstack/react-query';
import { type ReactNode, useEffect, useState } from 'react';
import { StatusBar } from 'react-native';
import { queryClient } from '@/api/query-client';
import { GlobalStateProvider } from '@/api/session/global-state';
import { useCallChannel } from '@/calls/use-call-channel';
import { ChatStoreProvider, createChatStore } from '@/chat/store/chat-store';
import type { PowerSyncInstance } from '@/data/database';
import { DeviceProvider } from '@/device/device-provider';
import { CallHost } from '@/features/calls/CallHost';
import { SocketProvider } from '@/line/socket-provider';
import { useMessageService } from '@/messaging/use-message-service';
import { DeeplinkProvider } from '@/navigation/deeplink-provider';
import { leadToStanding, linking } from '@/navigation/linking';
import { navigationRef } from '@/navigation/navigation-ref';
import { ShareTargetService } from '@/navigation/share-target-service';
import { tabTitle } from '@/navigation/tab-title';
import { hideLaunchScreen } from '@/platform/app/launch-screen';
import { leaveByKey } from '@/platform/focus/leave-by-key';
import { KeyboardProvider } from '@/platform/screen/keyboard-space';
import { ChannelsProvider } from '@/realtime/channels-provider';
import { ThreadProvider } from '@/realtime/thread-provider';
import { PowerSyncProvider } from '@/sync/sync-provider';
import { OverlayProvider } from '@/ui/components/overlay/overlay';
import { useTheme } from '@/ui/design';
import { AppNavigator } from './AppNavigator';
import { AppStateProvider } from './app-state-provider';
import { ContactProvider } from './ContactProvider';

// From the first ready on, services outside screens may navigate, also while the splash shows.
const handleNavigationReady = () => {
  navigationRef.isReady = () => true;
};

leaveByKey(() => {
  const canLeave = navigationRef.isReady() && navigationRef.canGoBack();
  if (canLeave) navigationRef.goBack();
  return canLeave;
});

/** What was written without a connection leaves as soon as there is one, whatever screen the person is on. */
function Outgoing() {
  useMessageService();
  return null;
}

function Navigation({ children }: { children: ReactNode }) {
  const { colors, colorScheme } = useTheme();
  const theme = { ...DefaultTheme, dark: colorScheme === 'dark', colors: { ...DefaultTheme.colors, background: colors.surface_elevated } };
  return (
    <NavigationContainer
      ref={navigationRef}
      theme={theme}
      linking={linking}
      documentTitle={{ formatter: tabTitle }}
      onReady={handleNavigationReady}
      onUnhandledAction={leadToStanding}
    >
      <StatusBar
        translucent
        backgroundColor={colors.surface_elevated}
        barStyle={colorScheme === 'light' ? 'dark-content' : 'light-content'}
      />
      {children}
    </NavigationContainer>
  );
}

/** A provider may use every one above it, never one below. */
export function AppContent({ powerSyncInstance }: { powerSyncInstance: PowerSyncInstance }) {
  const [chatStore] = useState(() => createChatStore());
  useEffect(() => {
    const shares = ShareTargetService.getInstance();
    shares.initialize();
    return shares.cleanup;
  }, []);
  return (
    <KeyboardProvider>
      <OverlayProvider>
        <PortalProvider>
          <Navigation>
            <PowerSyncContext value={powerSyncInstance.powerSync as never}>
              <QueryClientProvider client={queryClient}>
                <ContactProvider>
                  <GlobalStateProvider store={chatStore}>
                    <AppStateProvider>
                      <ChatStoreProvider store={chatStore}>
                        <PowerSyncProvider>
                          <SocketProvider>
                            <DeviceProvider>
                              <ChannelsProvider useCallChannel={useCallChannel}>
                                <DeeplinkProvider>
                                  <ThreadProvider>
                                    <AppNavigator onAuthInitialized={hideLaunchScreen} />
                                  </ThreadProvider>
                                </DeeplinkProvider>
                                <Outgoing />
                                <PortalHost name="message-portal" />
                              </ChannelsProvider>
                            </DeviceProvider>
                          </SocketProvider>
                        </PowerSyncProvider>
                      </ChatStoreProvider>
                    </AppStateProvider>
                  </GlobalStateProvider>
                </ContactProvider>
              </QueryClientProvider>
            </PowerSyncContext>
          </Navigation>
        </PortalProvider>
        <CallHost />
      </OverlayProvider>
    </KeyboardProvider>
  );
}
