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
import type { PowerSyncInstance } from '@/data/power-sync-manager';
import { CallHost } from '@/features/calls/CallHost';
import { SocketProvider } from '@/line/socket-provider';
import { useMessageService } from '@/messaging/use-message-service';
import { conversationIn } from '@/navigation/conversation-link';
import { followLink } from '@/navigation/follow-link';
import { leadToStanding, linking } from '@/navigation/linking';
import { navigationRef } from '@/navigation/navigation-ref';
import { openConversation } from '@/navigation/open-conversation';
import { itemsOfPayload } from '@/navigation/share-items';
import { receiveShare } from '@/navigation/share-store';
import { tabTitle } from '@/navigation/tab-title';
import { hideLaunchScreen } from '@/platform/app/launch-screen';
import { events } from '@/platform/basics/events';
import { isId } from '@/platform/basics/ids';
import { log } from '@/platform/basics/log';
import { leaveByKey } from '@/platform/focus/leave-by-key';
import { KeyboardProvider } from '@/platform/screen/keyboard-space';
import { chatNotifications } from '@/platform/system/chat-notifications';
import { launchLink } from '@/platform/system/links';
import { pushMessages } from '@/platform/system/push-messages';
import { shareIntake } from '@/platform/system/share-intake';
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
  useMessageService('');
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

/** The server writes what a notification leads to: a conversation, and nothing that begins by itself. */
function followNotification(url: string) {
  const conversationId = conversationIn(url);
  if (conversationId) openConversation(conversationId, 'deeplink');
  else log.warn('[DeeplinkProvider] Could not parse conversation ID from URL:', url);
}

async function followLaunchLink() {
  try {
    const pressed = await pushMessages.launchAddress();
    if (pressed) return followNotification(pressed);
    const url = await launchLink();
    if (url) followLink(url);
  } catch (failure) {
    log.error('[App] Error in getInitialURL:', failure);
  }
}

/** A provider may use every one above it, never one below. */
export function AppContent({ powerSyncInstance }: { powerSyncInstance: PowerSyncInstance }) {
  const [chatStore] = useState(() => createChatStore());
  useEffect(() => {
    void followLaunchLink();
    const ends = [
      shareIntake.onShare((payload) => receiveShare(itemsOfPayload(payload, shareIntake.folder))),
      events.on('backgroundNotificationNavigation', followNotification),
      chatNotifications.onOpened((conversationId) => isId(conversationId) && openConversation(conversationId, 'deeplink')),
    ];
    return () => {
      for (const end of ends) end();
    };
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
                            <ChannelsProvider useCallChannel={useCallChannel}>
                              <ThreadProvider>
                                <AppNavigator onAuthInitialized={hideLaunchScreen} />
                              </ThreadProvider>
                              <Outgoing />
                              <PortalHost name="message-portal" />
                            </ChannelsProvider>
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
