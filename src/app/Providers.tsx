/*
 * Nests the screens in the app's context providers, in a fixed order, and draws nothing of its
 * own. The same chat store goes to GlobalStateProvider and to ChatStoreProvider, so session and
 * chat state are read from one object. The query client is a module-level singleton, while the
 * database instance and the store come from the caller, so another root such as the gallery can
 * bring its own store.
 */
import { PortalProvider } from '@gorhom/portal';
import { PowerSyncContext } from '@powersync/react';
import { QueryClientProvider } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { queryClient } from '@/api/query-client';
import { GlobalStateProvider } from '@/api/session/global-state';
import { useCallChannel } from '@/calls/use-call-channel';
import { type ChatStoreApi, ChatStoreProvider } from '@/chat/store/chat-store';
import type { PowerSyncInstance } from '@/data/database';
import { DeviceProvider } from '@/device/device-provider';
import { SocketProvider } from '@/line/socket-provider';
import { DeeplinkProvider } from '@/navigation/deeplink-provider';
import { KeyboardProvider } from '@/platform/screen/keyboard-space';
import { ChannelsProvider } from '@/realtime/channels-provider';
import { ThreadProvider } from '@/realtime/thread-provider';
import { PowerSyncProvider } from '@/sync/sync-provider';
import { OverlayProvider } from '@/ui/components/overlay/overlay';
import { AppStateProvider } from './app-state-provider';
import { ContactProvider } from './ContactProvider';

type Props = {
  /**
   * Only its `powerSync` member goes into the context. The cast to `never` fits any type, so the
   * compiler won't notice if that member changes.
   */
  powerSyncInstance: PowerSyncInstance;
  /** Whoever is signed in stands in it. */
  store: ChatStoreApi;
  /** what lies above the screens and their sheets */
  onTop?: ReactNode;
  /**
   * Rendered innermost, so the hooks of all these providers work here. `onTop` has less reach: it
   * is outside PortalProvider and whatever is nested in that, the query client and the chat store
   * included.
   */
  children: ReactNode;
};

/** What screens ask for, but for the way from one to the other. A provider may use every one above it, never one below. */
export const Providers = ({ powerSyncInstance, store, onTop, children }: Props) => (
  <KeyboardProvider>
    <OverlayProvider>
      <PortalProvider>
        <PowerSyncContext value={powerSyncInstance.powerSync as never}>
          <QueryClientProvider client={queryClient}>
            <ContactProvider>
              <GlobalStateProvider store={store}>
                <AppStateProvider>
                  <ChatStoreProvider store={store}>
                    <PowerSyncProvider>
                      <SocketProvider>
                        <DeviceProvider>
                          <ChannelsProvider useCallChannel={useCallChannel}>
                            <DeeplinkProvider>
                              <ThreadProvider>{children}</ThreadProvider>
                            </DeeplinkProvider>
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
      </PortalProvider>
      {onTop}
    </OverlayProvider>
  </KeyboardProvider>
);
